/** What becomes of a script that several chats write, revert and bring back. The game is a map of texts. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { normalizeChatForRuntime } from '../../chats/storage/chat-records.ts';
import { fillChat } from '../../chats/storage/load-chat.ts';
import { projectsFromStorageManifest, serializeManifest } from '../../chats/storage/project-tree.ts';
import { StorePaths } from '../../chats/storage/store-paths.ts';
import { findProjectOfChat } from '../../core/project-of-chat.ts';
import type { Chat, ScriptText, UserItem } from '../../core/records.ts';
import { isUnwritableChat } from '../../core/storage-state.ts';
import { enforceDiffRollbackCap, noteChangesOfDeleted } from '../../models/diff-storage.ts';
import { randomFrom } from '../../testing/random.ts';
import { createTestChat, createTestHub, type TestHub } from '../../testing/test-hub.ts';
import { DiffPreview } from '../../timeline/diffs/diff-preview.ts';
import { applyBackup, cutAfter, discardBackup, findMessage } from './edit-backup.ts';
import { describeEdit } from './notices.ts';
import { reapplyEditedDiffs, restoreWorkspaceDiffsToOriginal } from './script-writes.ts';
import { noteInOpenEdits } from './studio-scripts.ts';

const IDS = ['a', 'b', 'c'] as const;
type ChatId = (typeof IDS)[number];

/** Chats a and b share a project; c has one of its own. */
class World {
  text: ScriptText = '0';
  fileWrites = 0;
  edgeAnswers = true;
  /** What happens while a revert saves its backup, and while a script is written. */
  readonly meanwhile: Partial<Record<'save' | 'write', () => Promise<void>>> = {};
  /** Chats whose files can't be read. */
  readonly broken = new Set<string>();
  private readonly files = new Map<string, string>();
  private hub: TestHub = createTestHub({ chats: [createTestChat({ id: 'a' }), createTestChat({ id: 'b' })] });

  constructor(readonly path: string) {
    const [project] = this.hub.projects;
    if (project) this.hub.projects.push({ ...project, id: 'other', chats: [createTestChat({ id: 'c' })] });
    this.connect();
  }

  private connect(): void {
    this.hub.projectManager.syncManager.flushLocalSave = () => this.passTime('save');
    this.hub.diffPreview = new DiffPreview(this.hub);
    this.hub.diffPreview.restoreScriptViaEdge = async (_path, text) => {
      if (this.edgeAnswers) this.text = text;
      await this.passTime('write');
      return this.edgeAnswers;
    };
    const read = () =>
      this.text === null ? { success: false, notFound: true } : { success: true, content: this.text };
    const write = (text: ScriptText) => {
      this.fileWrites += 1;
      this.text = text;
      return { success: true };
    };
    vi.stubGlobal('shellBridge', {
      readFile: async () => read(),
      writeFile: async (_path: string, text: string) => write(text),
      deleteFile: async () => write(null),
    });
  }

  private async passTime(during: 'save' | 'write'): Promise<void> {
    const happen = this.meanwhile[during];
    delete this.meanwhile[during];
    await happen?.();
  }

  async open(id: ChatId): Promise<Chat> {
    vi.advanceTimersByTime(10);
    const chat = this.hub.store.getChatById(id);
    if (!chat) throw new Error(`No chat ${id}`);
    if (isUnwritableChat(chat)) await this.hub.projectManager.syncManager.ensureChatLoaded(chat, 'default');
    return chat;
  }

  async write(id: ChatId, text: string): Promise<void> {
    const chat = await this.open(id);
    vi.advanceTimersByTime(10);
    const timestamp = Date.now();
    const item: UserItem = { id: `${timestamp}`, type: 'user', content: text, timestamp };
    const chatMessageIndex = chat.timeline?.push(item);
    const isFileSync = this.path.startsWith('/');
    vi.advanceTimersByTime(10);
    const edit = { scriptPath: this.path, originalContent: this.text ?? '', editedContent: text };
    chat.diffs.push({
      ...edit,
      chatMessageIndex: Number(chatMessageIndex) - 1,
      timestamp: Date.now(),
      isFileSync,
      localPath: isFileSync ? this.path : null,
    });
    chat.updatedAt = Date.now();
    const { scriptPath, originalContent: before, editedContent: after } = edit;
    if (!isFileSync) noteInOpenEdits(this.hub, chat, { scriptPath, before, after, timestamp: Date.now() });
    this.text = text;
  }

  /** Edits another script so often that the older edits are given up. */
  async workOn(id: ChatId): Promise<void> {
    const chat = await this.open(id);
    const edit = { scriptPath: 'game.Other', originalContent: '', editedContent: '', chatMessageIndex: 1 };
    chat.diffs.push(...Array.from({ length: 200 }, () => ({ ...edit, timestamp: Date.now() })));
    enforceDiffRollbackCap(chat);
  }

  /** Rewinds the chat and leaves its scripts as they are. */
  async rewind(id: ChatId): Promise<void> {
    const chat = await this.open(id);
    const message = findMessage(chat, 0);
    if (message) cutAfter(chat, message, false);
  }

  async delete(id: ChatId): Promise<void> {
    const chat = await this.open(id);
    const project = findProjectOfChat(this.hub.projects, chat);
    if (project) noteChangesOfDeleted(project, chat);
    this.hub.store.removeChat(id);
  }

  /** Gives what the user reads: the alert's scripts and the note in the edit. */
  async revert(id: ChatId, messageIndex = 0): Promise<string> {
    const chat = await this.open(id);
    const message = findMessage(chat, messageIndex);
    if (!message) throw new Error(`Chat ${id} has no message ${messageIndex}`);
    const backup = cutAfter(chat, message, false);
    chat.updatedAt = Date.now();
    const failed = await restoreWorkspaceDiffsToOriginal(this.hub, chat, backup);
    return [...failed, describeEdit(message.item, backup)].join('\n');
  }

  async cancel(id: ChatId): Promise<string> {
    const chat = await this.open(id);
    const backup = chat.editBackup;
    const message = backup && findMessage(chat, backup.messageIndex);
    if (!message) throw new Error(`Chat ${id} has no open edit`);
    const failed = await reapplyEditedDiffs(this.hub, chat, backup);
    chat.updatedAt = Date.now();
    applyBackup(chat, backup, message);
    return failed.join('\n');
  }

  async send(id: ChatId): Promise<void> {
    const chat = await this.open(id);
    if (chat.editBackup) discardBackup(chat, chat.editBackup);
    chat.updatedAt = Date.now();
  }

  /** Starts the application anew. At first only the manifest is read, and each chat when it is opened. */
  restart(): void {
    const all = this.hub.projects.flatMap(({ chats }) => chats);
    for (const chat of all) if (!isUnwritableChat(chat)) this.files.set(chat.id, JSON.stringify(chat));
    const manifest = JSON.parse(serializeManifest(this.hub.projects, new StorePaths('/data')));
    const selection = createTestChat();
    this.hub = createTestHub({ chats: [] });
    this.hub.projects = projectsFromStorageManifest(manifest, {
      selection: () => selection,
      markDirty() {},
    });
    this.hub.projectManager.syncManager.ensureChatLoaded = async (chat) => {
      const id = typeof chat === 'string' ? chat : chat.id;
      if (this.broken.has(id)) return false;
      const record = this.hub.store.getChatById(id);
      const content = JSON.parse(this.files.get(id) ?? '');
      if (record && isUnwritableChat(record)) {
        fillChat(record, { state: 'found', content, recovered: false }, '', selection);
      }
      return true;
    };
    this.connect();
  }
}

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000, toFake: ['Date'] });
  vi.spyOn(console, 'log').mockImplementation(() => {});
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const GAME = 'game.Shop';
const FILE = '/Shop.luau';
const LONG = 'local Shop = {}\nShop.price = 10\nShop.name = "Lamps"\nreturn Shop';

/** Each step is a chat and what it does, or `hand` with the text that the user writes. */
async function play(world: World, story: string): Promise<string[]> {
  const named: string[] = [];
  for (const step of story.split(', ')) {
    const [who = '', verb, text = ''] = step.split(' ');
    const id = who as ChatId;
    const told = { text: '' };
    if (who === 'hand') world.text = verb === 'deletes' ? null : (verb ?? '').replace('LONG', LONG);
    else if (who === 'restart') world.restart();
    else if (who === 'edge') world.edgeAnswers = verb === 'answers';
    else if (verb === 'writes') await world.write(id, text.replace('LONG', LONG));
    else if (verb === 'works') await world.workOn(id);
    else if (verb === 'during-save') world.meanwhile.save = () => world.write(id, text);
    else if (verb === 'during-write') world.meanwhile.write = () => world.write(id, text);
    else if (verb === 'reverts') told.text = await world.revert(id, Number(text));
    else if (verb === 'rewinds') await world.rewind(id);
    else if (verb === 'breaks') world.broken.add(id);
    else if (verb === 'is') await world.delete(id);
    else if (verb === 'cancels') told.text = await world.cancel(id);
    else if (verb === 'sends') await world.send(id);
    else throw new Error(`Unknown step: ${step}`);
    if (told.text.includes(world.path)) named.push(step);
  }
  return named;
}

test.each<[path: string, story: string, text: ScriptText, named: string]>([
  // Another chat's newer work
  [GAME, 'a writes 1, b writes 2, a reverts, a cancels', '2', 'a reverts'],
  [GAME, 'a writes LONG, hand LONG-- by hand, b writes 2, a reverts, a cancels', '2', 'a reverts'],
  [GAME, 'a writes 1, hand unlike, b writes 2, a reverts', '2', 'a reverts'],
  [
    GAME,
    'b writes 0b, a writes 1, b reverts, b sends, b writes 2, a reverts, a cancels',
    '2',
    'b reverts, a reverts',
  ],
  [GAME, 'a writes 1, b writes 2, restart, a reverts, restart, a cancels', '2', 'a reverts'],
  [GAME, 'a writes 1, b writes 2, b rewinds, b sends, a reverts, a cancels', '2', 'a reverts'],
  [GAME, 'a writes 1, a reverts, b writes 2, a cancels', '2', 'a cancels'],
  [GAME, 'a writes 1, a reverts, hand unlike, b writes 2, a cancels', '2', 'a cancels'],
  [GAME, 'a writes 1, a reverts, restart, b writes 2, b is deleted, a cancels', '2', 'a cancels'],
  [
    GAME,
    'a writes 1, a writes 2, a reverts 1, b writes 3, a reverts 0, a cancels',
    '3',
    'a reverts 0, a cancels',
  ],
  [GAME, 'a writes 1, b writes 2, b reverts, a reverts, a cancels, b cancels', '2', ''],
  [GAME, 'a writes 1, b writes 2, b reverts, a reverts, b cancels, a cancels', '1', 'b cancels'],
  [
    GAME,
    'a writes 1, b writes 2, c writes 3, b reverts, a reverts, restart, a cancels, b cancels',
    '3',
    'b reverts',
  ],
  [
    GAME,
    'a writes 1, b writes 2, b works on, b writes 3, b works on, a reverts, a cancels',
    '3',
    'a reverts',
  ],
  [GAME, 'a writes 1, b writes 2, b works on, restart, a reverts, restart, a cancels', '2', 'a reverts'],
  [GAME, 'a writes 1, b writes 2, b breaks, restart, a reverts, a cancels', '2', 'a reverts'],
  [GAME, 'b writes 1, a writes 2, b breaks, restart, a reverts, a cancels', '2', ''],
  // The other chat is deleted, and its texts with it
  [GAME, 'a writes 1, b writes 2, b is deleted, restart, a reverts, a cancels', '2', 'a reverts'],
  [GAME, 'a writes 1, b writes 2, b reverts, b is deleted, a reverts, a cancels', '1', 'a reverts'],
  [GAME, 'b writes 1, a writes 2, b is deleted, a reverts, a cancels', '2', ''],
  // The other chat's work comes while a revert or its undoing is on its way
  [GAME, 'a writes 1, b during-save 2, a reverts, a cancels', '2', 'a reverts'],
  [GAME, 'a writes 1, a reverts, b during-save 2, a cancels', '2', 'a cancels'],
  [
    GAME,
    'a writes 1, a writes 2, a reverts 1, b during-save 3, a reverts 0, a cancels',
    '3',
    'a reverts 0, a cancels',
  ],
  [GAME, 'a writes 1, b during-write 2, a reverts, a cancels', '2', 'a reverts, a cancels'],
  [GAME, 'a writes 1, a reverts, b during-write 2, a cancels', '2', 'a cancels'],
  [FILE, 'a writes 1, b during-save 2, a reverts, a cancels', '2', 'a reverts'],
  // A second revert that fails, or finds again what the first had found
  [
    GAME,
    'a writes 1, a writes 2, a reverts 1, edge fails, a reverts 0, edge answers, a cancels',
    '2',
    'a reverts 0',
  ],
  [
    GAME,
    'a writes 1, a writes 2, a reverts 1, edge fails, a reverts 0, edge answers, a reverts 0, a cancels',
    '2',
    'a reverts 0',
  ],
  [
    FILE,
    'a writes 1, a writes 2, a reverts 1, hand 3, a reverts 0, hand 2, a reverts 0, a cancels',
    '2',
    'a reverts 0, a cancels',
  ],
  // A project of its own: the same game, or another one
  [GAME, 'a writes 1, c writes 2, a reverts, a cancels', '2', 'a reverts'],
  [GAME, 'a writes 1, hand unlike, c writes 2, hand 1, a reverts, a cancels', '1', ''],
  // A synced file
  [FILE, 'a writes 1, hand 0, a reverts, a cancels', '0', ''],
  [FILE, 'a writes 1, hand 2, a reverts, a cancels', '2', 'a reverts'],
  [FILE, 'a writes 1, hand deletes, a reverts, a cancels', null, 'a reverts'],
  [FILE, 'a writes 1, a reverts, hand deletes, a cancels', null, 'a cancels'],
  [FILE, 'a writes 1, a reverts, hand 2, a cancels', '2', 'a cancels'],
  [FILE, 'hand deletes, a writes 1, a reverts', null, ''],
  [FILE, 'hand deletes, a writes 1, a reverts, a cancels', '1', ''],
  [FILE, 'hand deletes, a writes 1, a reverts, hand 2, a reverts, a cancels', '2', 'a reverts, a cancels'],
])('%s: %s', async (path, story, text, named) => {
  const world = new World(path);
  expect([await play(world, story), world.text]).toEqual([named.split(', ').filter(Boolean), text]);
});

const SEEDS = 100;

test.each<[stored: object, found: string, text: string, named: string]>([
  [{}, '0', '1', ''],
  [{ unrestoredScripts: [GAME] }, '1', '1', ''],
  [{ laterTexts: { [GAME]: '2' } }, '0', '2', ''],
  [{ newerTexts: { [GAME]: '3' } }, '3', '3', GAME],
  [{ laterTexts: { [GAME]: '3' }, newerTexts: { [GAME]: '3' } }, '0', '3', GAME],
])('Cancel of an edit that an earlier version left open, with %j', async (stored, found, text, named) => {
  const world = new World(GAME);
  await world.write('a', '1');
  const chat = await world.open('a');
  const [message] = chat.timeline ?? [];
  const editBackup = { messageIndex: 0, deletedDiffs: chat.diffs, revertedScripts: [GAME], ...stored };
  Object.assign(
    chat,
    normalizeChatForRuntime('a', { ...chat, timeline: [message], diffs: [], editBackup }, chat).chat,
  );
  world.text = found;
  expect([await world.cancel('a'), world.text]).toEqual([named, text]);
});

test('a file that holds the right text already is not written', async () => {
  const world = new World(FILE);
  await play(world, 'a writes 1, hand 0, a reverts, a cancels');
  expect(world.fileWrites).toBe(0);
});

/** A script keeps most of its lines over the changes of one story. */
const LINES = 30;
const linesOf = (text: ScriptText) => text?.split('\n') ?? [];

/** What the user has of a chat's open edit: the texts that its reverts have found, and the last that they have left. */
interface OpenRevert {
  found: ScriptText[];
  left: ScriptText;
}

/**
 * The game is its text, each line of which names its author. Whatever chats, user and restarts do in turn: a revert names
 * the script if lines of others go with it, and Cancel leaves the text as the revert has found it, or names the script.
 */
test.each([
  [GAME, 'chats only'],
  [GAME, 'hands too'],
  [FILE, 'chats only'],
  [FILE, 'hands too'],
])('nothing that can be known of %s is lost without being named (%s)', async (path, writers) => {
  for (let seed = 1; seed <= SEEDS; seed += 1) {
    const random = randomFrom(seed);
    const world = new World(path);
    world.text = Array.from({ length: LINES }, (_, line) => `first ${line}`).join('\n');
    const knowable = new Set<ScriptText>([world.text]);
    const open = new Map<ChatId, OpenRevert>();
    const story: string[] = [];
    const edit = (author: string) =>
      linesOf(world.text).with(random(LINES), `${author} ${story.length}`).join('\n');
    for (let step = 0; step < 40; step += 1) {
      const id = IDS[random(3)] ?? 'a';
      const before: ScriptText = world.text;
      const revert = open.get(id);
      const messages = (await world.open(id)).timeline?.length ?? 0;
      const choice = random(10);
      const losesWorkOfOthers = () =>
        knowable.has(before) &&
        linesOf(before).some(
          (line) => /^[abc] /.test(line) && !line.startsWith(id) && !linesOf(world.text).includes(line),
        );
      const fail = (problem: string) =>
        `${problem}, seed ${seed}: ${story.join(', ')}\n${before}\n->\n${world.text}`;
      if (choice === 0) {
        story.push('restart');
        world.restart();
      } else if (choice === 1 && writers === 'hands too') {
        story.push('hand');
        world.text = edit('hand');
        if (path === FILE) knowable.add(world.text);
      } else if (revert && choice < 6) {
        story.push(`${id} cancels`);
        const isNamed = (await world.cancel(id)).includes(path);
        open.delete(id);
        const isUntouched = before === revert.left;
        const wanted = revert.found.filter((text) => knowable.has(text));
        if (isNamed && isUntouched && revert.found.length < 2 && writers === 'chats only')
          throw new Error(fail('Named without a reason'));
        if (!isNamed && wanted.some((text) => text !== world.text)) throw new Error(fail('Not brought back'));
        if (!isNamed && !isUntouched && knowable.has(before) && world.text !== before)
          throw new Error(fail('Newer work replaced'));
      } else if (revert && choice < 8) {
        story.push(`${id} sends`);
        await world.send(id);
        open.delete(id);
      } else if (revert || (messages > 0 && choice < 6)) {
        const index = random(messages);
        story.push(`${id} reverts ${index}`);
        const told = await world.revert(id, index);
        const found = revert?.found ?? [];
        const hasEdits = (await world.open(id)).editBackup?.deletedDiffs.length !== 0;
        const isNew = hasEdits && before !== revert?.left && (found.length > 0 || before !== world.text);
        open.set(id, { found: isNew ? [...found, before] : found, left: world.text });
        if (told.startsWith(path) && writers === 'chats only') throw new Error(fail('Left without a reason'));
        if (!told.includes(path) && losesWorkOfOthers()) throw new Error(fail('Taken back'));
      } else {
        story.push(`${id} writes`);
        await world.write(id, edit(id));
        knowable.add(world.text);
      }
    }
  }
});
