/*
 * Drives the project dialogs, the sidebar list and the project menu through their real markup, on
 * a test hub with a real project manager. A test opens a dialog or a name field, types by setting
 * values or sending events, and then saves, blurs or closes. The outcome is read from the hub's
 * projects, the page, the map of secrets or local storage. Several tests let the stored list
 * arrive between opening and saving, because that order decides whose text or name survives.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import markup from '../../../markup/chats/project-dialogs.html?raw';
import type { Project } from '../../core/records.ts';
import { createTestHub, type TestHub } from '../../testing/test-hub.ts';
import { byId, el } from '../../ui/dom.ts';
import { findWrittenText } from '../../ui/modals.ts';
import { EMPTY_STORE } from '../storage/known-store.ts';
import { mergeStoredTree } from '../storage/merge-tree.ts';
import { ProjectManager } from './project-manager.ts';
import { showProjectMenu } from './project-menu.ts';

let hub: TestHub;
let secrets: Map<string, string>;

const game: Project = { id: 'game', name: 'Game', chats: [], expanded: true, createdAt: 1, workingDir: null };

beforeEach(() => {
  localStorage.clear();
  vi.spyOn(window, 'fetch').mockImplementation(async () => new Response());
  document.body.innerHTML = markup;
  // The markup holds only the dialogs. Without a `chat-list` element renderList returns before it
  // draws anything.
  document.body.append(el('div', { id: 'sidebar-scroll' }, el('div', { id: 'chat-list' })));
  hub = createTestHub({ chats: [] });
  secrets = new Map();
  // An empty value removes the entry, so the map holds just the names that have a key at the
  // moment.
  hub.secrets.set = (name, value) => void (value ? secrets.set(name, value) : secrets.delete(name));
  hub.projectManager = new ProjectManager(hub);
  hub.store.subscribe('projects', () => hub.projectManager.renderList());
  hub.projectManager.renderList();
});

function bringStoredList(): void {
  // The id is that of the project the hub starts with, so the merge has two versions of one
  // project to settle.
  const stored = [{ ...game, id: 'default', name: 'Games', customPrompt: 'Be kind' }];
  hub.projects = mergeStoredTree(hub.projects, stored, EMPTY_STORE, () => false);
}

// The saved prompt keeps stored text that the dialog never showed. In the third row the field
// began with the 8 characters of 'Be brief'; what stands before them after the merge is 'Be kind',
// which is joined to 'Be very brief'. In the last row both sides had the same text, so nothing is
// unseen and the typed text replaces it.
test.each([
  [null, '', 'Be kind'],
  [null, 'Be brief', 'Be kind\n\nBe brief'],
  ['Be brief', 'Be very brief', 'Be kind\n\nBe very brief'],
  ['Be kind', 'Be kinder', 'Be kinder'],
])('the list comes back while the dialog shows the prompt %o and %o is typed', (shown, typed, prompt) => {
  Object.assign(hub.projects[0] ?? {}, { customPrompt: shown });
  hub.projectManager.showCustomPromptModal('default');
  byId('input-folder-custom-prompt', HTMLTextAreaElement).value = typed;
  bringStoredList();
  hub.projectManager.saveCustomPrompt();
  expect(hub.projects).toMatchObject([{ customPrompt: prompt }]);

  // Opened anew, the field begins with the whole merged prompt. Nothing is unseen now, so emptying
  // the field really clears the prompt to null.
  hub.projectManager.showCustomPromptModal('default');
  byId('input-folder-custom-prompt', HTMLTextAreaElement).value = '';
  hub.projectManager.saveCustomPrompt();
  expect(hub.projects).toMatchObject([{ customPrompt: null }]);
});

test('a crash gives back what stood half-written, of each project, and nothing that was deleted again', () => {
  hub.projects = [...hub.projects, game];
  const field = byId('input-folder-custom-prompt', HTMLTextAreaElement);
  const type = (text: string) => {
    field.value = text;
    field.dispatchEvent(new Event('input', { bubbles: true }));
    // What a page that goes away still notes.
    window.dispatchEvent(new Event('pagehide'));
  };
  // Opening the dialog again reads the note back from storage through a new HalfWritten, as a
  // fresh start would.
  const shownAfterRestart = (projectId: string) => {
    hub.projectManager.showCustomPromptModal(projectId);
    return field.value;
  };
  hub.projectManager.showCustomPromptModal('game');
  type('Be brief');
  expect(shownAfterRestart('default')).toBe('');
  // Closing forgets the note of the dialog shown last, here that of 'default'. The note of 'game'
  // has to outlive it.
  hub.projectManager.closeCustomPromptModal();
  expect(shownAfterRestart('game')).toBe('Be brief');
  expect(findWrittenText(byId('folder-custom-prompt-modal'))).toBe(field);
  // The text is back to what the field began with, so there is nothing left to note and nothing
  // may come back.
  type('');
  expect(shownAfterRestart('game')).toBe('');
});

test('what is typed into the prompt’s dialog continues the prompt', () => {
  Object.assign(hub.projects[0] ?? {}, { customPrompt: 'Be kind' });
  hub.projectManager.showCustomPromptModal('default');
  expect(byId('input-folder-custom-prompt', HTMLTextAreaElement).selectionStart).toBe('Be kind'.length);
});

test.each([
  ['Default', 'Games'],
  ['Obby', 'Obby'],
])('the list comes back while the name field holds %s', (typed, name) => {
  // In the first row the field still holds the name it began with, so leaving it cancels the
  // rename and the stored 'Games' stays. In the second row 'Obby' was really typed and wins over
  // the stored name.
  hub.projectManager.startEditingName('default');
  const field = document.querySelector<HTMLInputElement>('.project-name-input');
  if (field) field.value = typed;
  bringStoredList();
  field?.blur();
  expect(document.querySelector('.project-name')?.textContent).toBe(name);
  expect(hub.projects).toMatchObject([{ name }]);
});

test.each<[string, () => unknown, object]>([
  ['the account’s own is put back', () => hub.projectManager.clearApiKey('game'), { game: false }],
  ['the project is deleted', () => hub.projectManager.delete('game'), {}],
])('a project’s key leaves protected storage when %s', async (_when, remove, marks) => {
  // A copy, so that what one case sets on the project doesn't reach the next through the shared
  // constant.
  hub.projects = [...hub.projects, { ...game }];
  hub.projectManager.showFolderApiKeyModal('game');
  byId('input-folder-api-key', HTMLInputElement).value = 'team';
  hub.projectManager.saveFolderApiKey();
  expect([...secrets]).toEqual([['project-key:game', 'team']]);
  remove();
  expect([...secrets]).toEqual([]);
  // Putting the account's key back leaves a mark of false for the project, while deleting the
  // project removes its mark. A missing entry makes JSON.parse throw on the empty string, which
  // fails the test too.
  expect(JSON.parse(localStorage.getItem('quorvex_projects_with_own_key') ?? '')).toEqual(marks);
});

test('a project’s menu goes when a shortcut takes the keyboard elsewhere', () => {
  showProjectMenu(hub, 'default', { left: 0, bottom: 0 });
  const menu = document.querySelector('.project-context-menu');
  expect(menu?.contains(document.activeElement)).toBe(true);
  const composer = document.body.appendChild(el('textarea'));
  composer.focus();
  // The focus must stay in the composer: a menu that closes may not pull it back.
  expect([menu?.isConnected, document.activeElement]).toEqual([false, composer]);
});
