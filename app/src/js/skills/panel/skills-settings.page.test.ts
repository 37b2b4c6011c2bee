import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { press as pressOnce } from '../../testing/press.ts';
import { ignoreHastyClicks } from '../../ui/clicks.ts';
import { byId } from '../../ui/dom.ts';
import type { SkillImportResult } from '../import/import-records.ts';
import { skillsStorageKey } from '../library/mirror.ts';
import '../skills-bundle.ts';
import { slugsOf, testSkill } from '../testing/sample-skills.ts';
import { createTestGitHub } from '../testing/test-github.ts';
import { createTestLibrary } from '../testing/test-library.ts';
import { SkillsSettingsPanel } from './skills-settings.ts';

beforeEach(() => {
  localStorage.clear();
  // A write that is still to come would draw into the next test's page.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  document.body.innerHTML = `<div id="skills-panel"><b id="skills-project-name"></b>${[
    'user',
    'builtin',
    'status',
  ]
    .map((name) => `<div id="skills-${name}-container"></div>`)
    .join('')}</div>`;
});

afterEach(() => void vi.useRealTimers());

async function openPanel(fetchImpl?: typeof fetch) {
  const library = createTestLibrary();
  new SkillsSettingsPanel(library.manager, fetchImpl).open();
  await vi.waitFor(() => expect(library.manager.syncState).toBe('synced'));
  return library;
}

const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
const shown = () => byId('skills-user-container').textContent;
const untilShown = (text: string) => vi.waitFor(() => expect(shown()).toContain(text));

function choose(selector: string, files: Record<string, string>): void {
  const picker = document.querySelector<HTMLInputElement>(selector);
  if (!picker) throw new Error(`No ${selector}`);
  const transfer = new DataTransfer();
  for (const [name, text] of Object.entries(files)) transfer.items.add(new File([text], name));
  picker.files = transfer.files;
  picker.dispatchEvent(new Event('change'));
}

async function preview(link: string): Promise<void> {
  await press('Import from link');
  await userEvent.keyboard(`${link}{Enter}`);
}

test('typing goes on through a sync, even one that deletes the skill', async () => {
  const { manager, site } = await openPanel();
  manager.upsertSkill(testSkill('<i>a</i>', '---\nlicense: MIT\n---\nBody'));
  await manager.pushToSite();
  await press('Edit <i>a</i>');
  await userEvent.keyboard('{End} on');
  site.docs.set('test-key', { updated_at: '2999', skills: [testSkill('b')] });
  await manager.pullFromSite();
  await userEvent.keyboard('e');
  await press('Save');
  expect(slugsOf(manager.userSkills)).toEqual(['b', 'i-a-i-one']);
  expect(manager.userSkills[1]?.files['SKILL.md']).toContain('license: MIT');
  expect(shown()).toContain('<i>a</i> one');
});

test('saving replaces no version that came from another device while the editor was open', async () => {
  const { manager, site } = await openPanel();
  manager.upsertSkill(testSkill('a'));
  await manager.pushToSite();
  await press('Edit a');
  await page.getByLabelText('Instructions').fill('Mine');
  site.docs.set('test-key', { updated_at: '2999', skills: [testSkill('a', 'Theirs')] });
  await manager.pullFromSite();
  await userEvent.keyboard(' too');
  for (const name of ['Save', 'Delete skill']) {
    await press(name);
    expect(shown()).toContain('changed on another device after you had opened it');
  }
  await page.getByLabelText('Name').fill('b');
  await press('Save');
  const texts = manager.userSkills.map(({ files }) => files['SKILL.md']?.split('---\n').at(-1));
  expect(texts).toEqual(['Theirs\n', 'Mine too\n']);
});

test('another row doesn’t take away what is being typed', async () => {
  const { manager } = await openPanel();
  const source = {
    type: 'github',
    url: 'https://github.com/o/r',
    ref: 'HEAD',
    path: '',
    commit_sha: '',
  } as const;
  for (const name of ['a', 'b']) manager.upsertSkill(testSkill(name, 'Body', { source }));
  await press('Edit a');
  await press('Edit b');
  await userEvent.keyboard('{End} typed');
  for (const name of ['Edit a', 'Update a']) {
    await press(name);
    expect(shown()).toContain('Another skill is being edited. Finish that one first.');
  }
  await press('Save');
  expect(slugsOf(manager.userSkills)).toEqual(['a', 'b-typed']);
  expect(shown()).not.toContain('Another skill');
});

test('a sync leaves the rows standing, and a switch keeps the focus and its project choice', async () => {
  const { manager } = await openPanel();
  manager.upsertSkill(testSkill('a'));
  await press('This project: a');
  const row = document.querySelector('[data-slug="a"]');
  await manager.pushToSite();
  expect(row?.isConnected).toBe(true);
  await page.getByRole('checkbox', { name: 'a skill' }).click();
  expect(shown()).not.toContain('Off here');
  await userEvent.keyboard(' ');
  expect(shown()).toContain('Off here');
});

test('reference files that saving drops are named', async () => {
  const { manager } = await openPanel();
  manager.upsertSkill(testSkill('a', 'Body', { files: { 'notes.md': 'old' } }));
  await press('Edit a');
  choose('.skill-editor [type=file]', {
    'Notes.md': 'new',
    'my file.md': '',
    'a.txt': '',
    'z.md': 'x'.repeat(70_000),
  });
  await untilShown('z.md');
  await page.getByLabelText('Instructions').click();
  await userEvent.keyboard('{Tab}{Shift>}{Tab}{/Shift} {Tab}{Tab}{Enter}');
  expect(shown()).toContain('2 reference files were left out: my file.md, z.md.');
  expect(Object.entries(manager.userSkills[0]?.files ?? {}).slice(1)).toEqual([
    ['references/Notes.md', 'new'],
  ]);
});

test('an import saves nothing by itself, and never over a skill of the same name', async () => {
  const { manager } = await openPanel();
  manager.upsertSkill(testSkill('a'));
  choose('[accept=".zip,.md"]', { 'a.zip': 'text' });
  await untilShown("That file isn't a zip archive.");
  choose('[accept=".zip,.md"]', { 'SKILL.md': '---\nname: a\n---\nOther' });
  await untilShown('Check the imported skill');
  await press('Import');
  expect(shown()).toContain('You already have a skill called "a". Pick another name.');
  await page.getByLabelText('Name').fill('b');
  await press('Import');
  expect(shown()).toContain('"b" was imported.');
  expect(manager.userSkills).toMatchObject([testSkill('a'), { slug: 'b' }]);
});

test('an import that takes its time leaves the text that is being typed', async () => {
  const { manager } = await openPanel();
  manager.upsertSkill(testSkill('a'));
  let finish = (_: SkillImportResult) => {};
  manager.importFiles = () =>
    new Promise((resolve) => {
      finish = resolve;
    });
  choose('[accept=".zip,.md"]', { 'SKILL.md': '' });
  await press('Edit a');
  await userEvent.keyboard('{End} typed');
  finish({ skill: testSkill('b'), stripped: [], notices: [] });
  await untilShown('"b" was not imported');
  await press('Save');
  expect(slugsOf(manager.userSkills)).toEqual(['a-typed']);
});

test('a skill that was set aside stays until it is saved or discarded', async () => {
  const set_aside = ['a', 'b'].map((name) => ({ reason: 'full', skill: testSkill(name) }));
  localStorage.setItem(skillsStorageKey('test-key'), JSON.stringify({ set_aside }));
  const { manager } = await openPanel();
  await press('Review a');
  await press('Cancel');
  await press('Discard b');
  await press('Review a');
  await press('Import');
  expect([slugsOf(manager.userSkills), manager.setAside]).toEqual([['a'], []]);
});

/** The page goes away with what was written so far, and a new one opens with the same storage. */
async function restart() {
  window.dispatchEvent(new Event('pagehide'));
  return openPanel();
}

test('a review that a restart has interrupted ends the wait of its skill', async () => {
  const set_aside = [{ reason: 'full', skill: testSkill('a') }];
  localStorage.setItem(skillsStorageKey('test-key'), JSON.stringify({ set_aside }));
  await openPanel();
  await press('Review a');
  await userEvent.keyboard('{End} more');
  const { manager } = await restart();
  await press('Import');
  expect([slugsOf(manager.userSkills), manager.setAside]).toEqual([['a-more'], []]);
});

test('what was typed and deleted again doesn’t come back with the next start', async () => {
  await openPanel();
  await press('New skill');
  await userEvent.keyboard('ab');
  await restart();
  expect(document.querySelector<HTMLInputElement>('#skill-name-input')?.value).toBe('ab');
  await userEvent.clear(page.getByLabelText('Name'));
  await restart();
  expect(document.querySelector('#skill-name-input')).toBeNull();
});

test('a link installs what is ticked, names what fails, and updates only when told to', async () => {
  const github = createTestGitHub({
    'a/SKILL.md': 'One',
    'a/run.py': '',
    'b/SKILL.md': 'Two',
    'c/SKILL.md': '# Bare',
  });
  const { manager } = await openPanel(github.fetchImpl);
  manager.upsertSkill(testSkill('a'));
  await preview('github.com/o/r');
  await untilShown('1 non-Markdown skipped · replaces your copy');
  await page.getByRole('checkbox', { name: 'Install b' }).click();
  await press('Install 2 skills');
  expect(shown()).toContain('Installed a from github.com/o/r.');
  expect(shown()).toContain('c: Add a one-line description so the AI knows when to use it.');

  github.files['a/SKILL.md'] = 'Newer';
  await press('Update a');
  await untilShown('description changed; 1 file changed (SKILL.md).');
  expect(manager.userSkills).toMatchObject([{ description: 'One' }]);
  await page.getByRole('checkbox', { name: 'a skill' }).click();
  await press('Replace with the new version');
  expect(manager.userSkills).toMatchObject([{ description: 'Newer', enabled: false }]);
});

test('of two skills of one name behind a link, the second doesn’t silently take the place of the first', async () => {
  const named = (body: string) => `---\nname: UI\ndescription: d\n---\n${body}`;
  const { fetchImpl } = createTestGitHub({ 'a/SKILL.md': named('First'), 'b/SKILL.md': named('Second') });
  const { manager } = await openPanel(fetchImpl);
  await preview('github.com/o/r');
  await press('Install 2 skills');
  expect(manager.userSkills[0]?.files['SKILL.md']).toContain('First');
  expect(shown()).toContain('Installed UI from github.com/o/r.');
  expect(shown()).toContain('UI: You already have a skill called "ui". Pick another name.');
});

test('the answer to a closed card leaves nothing behind', async () => {
  const answers: ((response: Response) => void)[] = [];
  await openPanel(() => new Promise((resolve) => answers.push(resolve)));
  await preview('github.com/o/r');
  await press('Cancel');
  await preview('example.com');
  answers[0]?.(new Response('', { status: 404 }));
  await vi.advanceTimersByTimeAsync(0);
  expect(document.querySelector('[role=alert]')?.textContent).toBe(
    'Paste a GitHub link: a repo, a folder, a SKILL.md file, or a gist.',
  );
});

const ELSEWHERE = 'Nothing was changed: you began this under another account.';

test('an edit is saved or deleted only in the account where it began, and waits for it', async () => {
  const { hub, manager, site } = await openPanel();
  site.docs.set('another', { updated_at: '2020', skills: [testSkill('a', 'Theirs')] });
  manager.upsertSkill(testSkill('a', 'Mine'));
  await manager.pushToSite();
  await press('Edit a');
  await userEvent.keyboard('{End} new');
  hub.apiKey = 'another';
  await manager.pullFromSite();
  for (const name of ['Save', 'Delete skill']) {
    await press(name);
    expect(document.querySelector('.skill-editor [role=alert]')?.textContent).toContain(ELSEWHERE);
  }
  expect(manager.userSkills).toMatchObject([testSkill('a', 'Theirs')]);

  hub.apiKey = 'test-key';
  await manager.pullFromSite();
  await press('Save');
  expect(slugsOf(manager.userSkills)).toEqual(['a-new']);
  expect(shown()).not.toContain(ELSEWHERE);
});

test('a skill that was begun before signing in is saved in the account that follows', async () => {
  const { hub, manager } = await openPanel();
  hub.apiKey = '';
  manager.handleApiKeyChange();
  await press('New skill');
  await userEvent.keyboard('Early');
  await page.getByLabelText('When to use it').fill('Always');
  await page.getByLabelText('Instructions').fill('Be brief');
  hub.apiKey = 'another';
  manager.handleApiKeyChange();
  await press('Save');
  expect(slugsOf(manager.userSkills)).toEqual(['early']);
});

test('a file that is read while the account changes is imported only into the first one', async () => {
  const { hub, manager } = await openPanel();
  choose('[accept=".zip,.md"]', { 'SKILL.md': '---\nname: a\n---\nText' });
  hub.apiKey = 'another';
  manager.handleApiKeyChange();
  await untilShown('Check the imported skill');
  await press('Import');
  expect(shown()).toContain(ELSEWHERE);
  expect(manager.userSkills).toEqual([]);
  hub.apiKey = 'test-key';
  manager.handleApiKeyChange();
  await press('Import');
  expect(slugsOf(manager.userSkills)).toEqual(['a']);
});

test('what a link offered, or changed, goes only into the account that asked', async () => {
  const github = createTestGitHub({ 'a/SKILL.md': 'One' });
  const { hub, manager } = await openPanel(github.fetchImpl);
  const use = (key: string) => {
    hub.apiKey = key;
    manager.handleApiKeyChange();
  };
  await preview('github.com/o/r');
  await untilShown('1 skill found');
  use('another');
  await press('Install');
  expect(shown()).toContain(ELSEWHERE);
  expect(manager.userSkills).toEqual([]);
  // Asked again, it is this account's.
  await press('Preview');
  await untilShown('1 skill found');
  await press('Install');
  use('test-key');
  await preview('github.com/o/r');
  await untilShown('1 skill found');
  await press('Install');

  github.files['a/SKILL.md'] = 'Newer';
  await press('Update a');
  await untilShown('1 file changed');
  use('another');
  await press('Replace with the new version');
  expect(shown()).toContain(ELSEWHERE);
  expect(manager.userSkills).toMatchObject([{ description: 'One' }]);
  use('test-key');
  await press('Replace with the new version');
  expect(manager.userSkills).toMatchObject([{ description: 'Newer' }]);
});

test('a built-in skill that ships later gives way to the user’s own of that name', async () => {
  const { manager, site } = await openPanel();
  await manager.onHelperConnected();
  manager.upsertSkill(testSkill('doors'));
  site.packageFiles = { '.claude/skills/doors/SKILL.md': 'Shipped' };
  await manager.refreshBuiltins();
  const sent = () => manager.promptFieldsForProject(null)?.skills.map(({ builtin }) => builtin);
  expect(sent()).toEqual([false]);
  expect(byId('skills-builtin-container').textContent).toContain('Replaced by yours');
  manager.removeSkill('doors');
  expect(sent()).toEqual([true]);
});

test('a double click on Discard discards one skill, not also the next', async () => {
  ignoreHastyClicks();
  const set_aside = ['a', 'b'].map((name) => ({ skill: testSkill(name), reason: 'full' }));
  localStorage.setItem(skillsStorageKey('test-key'), JSON.stringify({ set_aside }));
  const { manager } = await openPanel();
  for (const detail of [1, 2]) {
    const discard = document.querySelector<HTMLElement>('[data-control^="discard:"]');
    if (discard) pressOnce(discard, detail);
  }
  expect(manager.setAside.map(({ skill }) => skill.slug)).toEqual(['b']);
});
