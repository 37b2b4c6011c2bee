/*
 * Drives the skills manager against a test site whose documents, failures and delays each test
 * sets by hand. Most tests put a document at the site, change skills through the manager, push or
 * pull, and then compare three places: the site's document, the manager's own list and the skills
 * set aside. The mirror in localStorage outlives a manager, so creating a second library within a
 * test acts like reopening the page. Timers and the date are faked, so the delayed write happens
 * when a test moves the clock. The last group checks what reaches the helper, as frames, turn
 * fields or inline text.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { skillsFieldsFor } from '../conversation/sending/turn-frame.ts';
import { accountIdForApiKey } from '../core/account-key.ts';
import { createTestChat } from '../testing/test-hub.ts';
import { canonicalSkillsJson } from './delivery/skill-payloads.ts';
import { loadMirror, skillsStorageKey } from './library/mirror.ts';
import { textIdOf } from './library/outline.ts';
import { slugsOf, testSkill } from './testing/sample-skills.ts';
import { createTestLibrary, TestSite } from './testing/test-library.ts';

const KEY = 'test-key';
/**
 * The two stamps lie on either side of the faked clock, which starts at the real time. A site
 * document stamped LATER is therefore newer than anything this device writes.
 */
const EARLIER = '2020-01-01T00:00:00.000Z';
const LATER = '2999-01-01T00:00:00.000Z';
/**
 * Three cases for the built-in reader: a file without front matter, a folder whose name has to be
 * turned into a slug and differs from the name inside, and a folder without a SKILL.md, which must
 * yield no skill.
 */
const PACKAGE = {
  '.claude/skills/roblox-vfx/SKILL.md': 'Sparks',
  '.claude/skills/Roblox UI/SKILL.md': '---\nname: ui\n---\nFrames',
  '.claude/skills/no-main/notes.md': '',
};

beforeEach(() => {
  localStorage.clear();
  // Just these three are faked. Promises and the other timing functions keep running, so requests
  // and hashing can finish while the clock stands still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
});

afterEach(() => {
  vi.useRealTimers();
  // Toasts hang on the document, which the tests share. Left there, an old message could satisfy a
  // later test that looks for the same words.
  document.getElementById('toasts')?.remove();
});

type Library = ReturnType<typeof createTestLibrary>;

/**
 * Moves the clock past the 800 ms that a change waits before it is written, then waits for the
 * requests that this sets off. Advancing alone is not enough, since the write looks at the site
 * first and ends some promises later.
 */
async function untilSynced({ manager }: Library): Promise<void> {
  await vi.advanceTimersByTimeAsync(800);
  await vi.waitFor(() => expect(manager.syncState).toBe('synced'));
}

/** A library that has met the site's copy. */
async function syncedLibrary(...names: string[]): Promise<Library> {
  const library = createTestLibrary();
  // The pull below makes this document the common starting point, against which later changes on
  // either side are judged.
  library.site.docs.set(KEY, { updated_at: EARLIER, skills: names.map((name) => testSkill(name)) });
  await library.manager.pullFromSite();
  // Drops the request of the first pull, so that the tests count from here.
  library.site.requests.length = 0;
  return library;
}

test('an account is named by a hash of its key', () => {
  // The hash is written out in full, so any change in how an account is named fails here.
  expect([' abc ', ''].map(accountIdForApiKey)).toEqual(['1a47e90bacf442a4', 'anon']);
});

describe('changes', () => {
  test('a renamed skill keeps its place, its switch and the projects that do without it', async () => {
    const { manager } = await syncedLibrary('a', 'b');
    // Both settings are made under the old slug, so finding them under "c" afterwards shows that
    // the rename carried them along.
    manager.setEnabled('a', false);
    manager.setDisabledForProject('p', 'a', true);
    const { description, files } = testSkill('c');
    // The second argument is the slug being edited. The method answers with a list of problems:
    // one when the new name belongs to another skill, and an empty list once the change is made.
    expect(manager.upsertSkill({ name: 'b', description, files }, 'a')).toEqual([
      'You already have a skill called "b". Pick another name.',
    ]);
    expect(manager.upsertSkill({ name: 'c', description, files }, 'a')).toEqual([]);
    expect(loadMirror(KEY).doc).toMatchObject({
      skills: [{ slug: 'c', enabled: false }, { slug: 'b' }],
      project_disabled: { p: ['c'] },
    });
    // "c" was the one entry for project "p", so the project's key has to go too instead of staying
    // behind with an empty list.
    manager.removeSkill('c');
    expect(loadMirror(KEY).doc.project_disabled).toEqual({});
  });

  test('a skill that an earlier version named otherwise keeps its slug until it is renamed', () => {
    const { manager } = createTestLibrary();
    manager.upsertSkill(testSkill('Café', 'Body', { slug: 'caf' }));
    // An edit under the same name must not derive the slug afresh; the change to "Bar" below does.
    manager.upsertSkill(testSkill('Café', 'Edited'), 'caf');
    expect(slugsOf(manager.userSkills)).toEqual(['caf']);
    manager.upsertSkill(testSkill('Bar'), 'caf');
    expect(slugsOf(manager.userSkills)).toEqual(['bar']);
  });

  test('a skill under the slug of a built-in that is gone outlasts the page', () => {
    const { manager } = createTestLibrary();
    // Leaves a switch stored for a built-in that no package supplies. The user's skill then takes
    // the same slug, and the second library has to read it back from storage as the user's own.
    manager.setBuiltinEnabled('gone', false);
    manager.upsertSkill(testSkill('gone'));
    expect(slugsOf(createTestLibrary().manager.userSkills)).toEqual(['gone']);
  });
});

describe('sync', () => {
  test('a burst of changes is one write, and a source that the site drops stays', async () => {
    const library = await syncedLibrary('a');
    const source = {
      type: 'github',
      url: 'https://github.com/o/r',
      ref: 'HEAD',
      path: '',
      commit_sha: '',
    } as const;
    library.manager.upsertSkill(testSkill('b', 'Body', { source }));
    // One millisecond before the first change would be written. Removing "a" now starts the wait
    // again, so both changes share one look and one write.
    await vi.advanceTimersByTimeAsync(799);
    library.manager.removeSkill('a');
    await untilSynced(library);
    expect(library.site.requests).toEqual(['GET /api/skills', 'PUT /api/skills']);
    expect(library.manager.userSkills).toMatchObject([{ slug: 'b', source }]);
  });

  test('a change goes into the copy that another device has written meanwhile', async () => {
    const library = await syncedLibrary('a', 'b', 'c');
    const { manager, site } = library;
    manager.setDisabledForProject('here', 'b', true);
    manager.setEnabled('b', false);
    manager.removeSkill('a');
    // Set against the known a, b and c, this copy edits "b", drops "c" and adds "new". Here "a"
    // was removed and "b" switched off. The result takes their text with our switch for "b", lets
    // both removals stand and keeps the project settings of both sides.
    const theirs = [testSkill('a'), testSkill('b', 'Theirs'), testSkill('new')];
    site.docs.set(KEY, { updated_at: LATER, skills: theirs, project_disabled: { there: ['b'] } });
    // This computer's clock is behind the other's.
    await untilSynced(library);
    expect(site.docs.get(KEY)).toMatchObject({
      skills: [testSkill('b', 'Theirs', { enabled: false }), testSkill('new')],
      project_disabled: { here: ['b'], there: ['b'] },
    });
    expect(manager.userSkills).toMatchObject(site.docs.get(KEY)?.skills ?? []);
  });

  test('nothing is written when the look at the site’s copy fails', async () => {
    const { manager, site } = await syncedLibrary('a');
    manager.removeSkill('a');
    site.isDown = true;
    await manager.pushToSite();
    // The list of requests ends with the look. Writing without having seen the site's copy could
    // overwrite what another device put there.
    expect([manager.syncError, site.requests]).toEqual(['HTTP 503', ['GET /api/skills']]);
  });

  test.each([
    ['an older copy', ['a'], ['a', 'theirs', 'own']],
    ['no copy yet', [], ['a', 'theirs', 'own']],
  ])(
    'a site that wrongly denies its copy keeps it, from a device that knows %s',
    async (_, known, joined) => {
      const library = known.length > 0 ? await syncedLibrary(...known) : createTestLibrary();
      const { manager, site } = library;
      const theirs = [testSkill('a'), testSkill('theirs')];
      // One day after EARLIER, so the device that has pulled before knows an older state than the
      // one the site now holds.
      site.docs.set(KEY, { updated_at: '2020-01-02T00:00:00.000Z', skills: theirs });
      manager.upsertSkill(testSkill('own'));
      // The site answers a look as if it had no document although one is stored. In both rows the
      // stored skills must still be there after the push, with "own" added behind them.
      site.looks = 'missing';
      await manager.pushToSite();
      expect(manager.syncState).toBe('synced');
      expect(slugsOf(site.docs.get(KEY)?.skills as [])).toEqual(joined);
      expect(slugsOf(manager.userSkills)).toEqual(joined);
    },
  );

  test('a change that follows one whose answer got lost is set aside', async () => {
    const { manager, site } = await syncedLibrary('a');
    // The first text reaches the site, but the device does not learn of it. On the next push the
    // site's "First" looks like somebody else's edit, so it stays and "Second" is set aside
    // instead of being lost.
    site.writes = 'unanswered';
    manager.upsertSkill(testSkill('a', 'First'));
    await manager.pushToSite();
    manager.upsertSkill(testSkill('a', 'Second'));
    site.writes = 'answered';
    await manager.pushToSite();
    expect(manager.userSkills).toMatchObject([testSkill('a', 'First')]);
    expect(manager.setAside).toMatchObject([{ reason: 'clash', skill: testSkill('a', 'Second') }]);
  });

  test('a copy that the site restored from before, or lost, deletes nothing here', async () => {
    const { manager, site } = await syncedLibrary('a');
    // A stamp older than the one already seen marks a step back, not news. That "a" is missing
    // from it is therefore no deletion: the site's skill comes first and "a" is joined behind it.
    site.docs.set(KEY, { updated_at: '2019', skills: [testSkill('old')] });
    await manager.pullFromSite();
    expect(slugsOf(manager.userSkills)).toEqual(['old', 'a']);
    site.docs.clear();
    // With no document left at the site, the pull itself writes the library back.
    await manager.pullFromSite();
    expect(slugsOf(site.docs.get(KEY)?.skills as [])).toEqual(['old', 'a']);
  });

  test('a change made while a write is out is not undone by its echo', async () => {
    const library = await syncedLibrary('a');
    const { manager, site } = library;
    const release = site.hold('PUT');
    manager.upsertSkill(testSkill('b'));
    const writing = manager.pushToSite();
    // Two requests mean that the look is over and the write is out but held. Skill "c" is added in
    // that gap, so the answer to the write covers just "a" and "b".
    await vi.waitFor(() => expect(site.requests).toHaveLength(2));
    manager.upsertSkill(testSkill('c'));
    release();
    await writing;
    // Still syncing, because "c" has not been sent; reporting "synced" here would hide a change
    // that waits.
    expect([manager.syncState, slugsOf(manager.userSkills)]).toEqual(['syncing', ['a', 'b', 'c']]);
    await untilSynced(library);
    expect(site.docs.get(KEY)?.skills).toHaveLength(3);
  });

  test('after a change of key nothing crosses over, and the unwritten change waits for its own key', async () => {
    const { manager, site, hub } = await syncedLibrary('a');
    const release = site.hold('GET');
    const pulling = manager.pullFromSite();
    // The change is made while the look for the first key is held, so at the switch of keys there
    // is both an answer on its way and a write waiting.
    manager.upsertSkill(testSkill('b'));
    hub.apiKey = 'other-key';
    manager.handleApiKeyChange();
    release();
    expect(await pulling).toBe(false);
    // Runs past the time at which "b" would have been written. The single request shows that
    // neither the late answer nor the waiting write reached the new account.
    await vi.advanceTimersByTimeAsync(800);
    expect([manager.syncState, manager.userSkills, site.requests]).toEqual(['idle', [], ['GET /api/skills']]);

    hub.apiKey = KEY;
    // Back under its own key, the stored change is picked up by an ordinary pull and sent.
    await manager.pullFromSite();
    expect(site.docs.get(KEY)?.skills).toMatchObject([{ slug: 'a' }, { slug: 'b' }]);
  });

  test('what was written under a refused key is set aside under the one that takes its place', async () => {
    const { hub, manager, site } = await syncedLibrary('old');
    site.refusedKeys.add(KEY);
    manager.upsertSkill(testSkill('new'));
    await manager.pushToSite();
    expect(manager.syncError).toBe('HTTP 401');

    const [project] = hub.projects;
    // A key that belongs to a project is another account, not the successor of the refused key, so
    // the unsent skill must not be handed over to it.
    if (project) project.apiKey = 'of a project';
    await manager.pullFromSite();
    expect(manager.setAside).toEqual([]);

    // Now the main key itself is replaced. "new" was never accepted under the old one and is set
    // aside with the reason "key"; "old" came from the site and needs no rescue.
    hub.apiKey = 'next';
    site.docs.set('next', { updated_at: EARLIER, skills: [testSkill('old')] });
    if (project) project.apiKey = '';
    await manager.pullFromSite();
    expect(slugsOf(manager.userSkills)).toEqual(['old']);
    const [setAside] = manager.setAside;
    expect(manager.setAside).toMatchObject([{ reason: 'key', skill: testSkill('new') }]);
    // The pull after this must not bring the forgotten skill back from what is stored for the
    // refused key.
    if (setAside) manager.forgetSetAside(setAside.skill);
    await manager.pullFromSite();
    expect(manager.setAside).toEqual([]);
  });

  test('a change made without a network reaches the site once there is one', async () => {
    const library = await syncedLibrary();
    const { manager, site } = library;
    manager.start();
    await untilSynced(library);
    const isOnline = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
    manager.upsertSkill(testSkill('made-on-a-train'));
    await vi.advanceTimersByTimeAsync(800);
    expect(manager.syncState).toBe('offline');
    // The real value has to be back before the event is sent, or the manager would still find
    // itself offline when it reacts.
    isOnline.mockRestore();
    dispatchEvent(new Event('online'));
    await untilSynced(library);
    expect(site.docs.get(KEY)?.skills).toMatchObject([{ slug: 'made-on-a-train' }]);
  });

  test('without a key, or with too large a document, nothing is written', async () => {
    const { manager, site, hub } = await syncedLibrary();
    // Each quote takes two bytes once escaped in JSON, so a skill counts about 60,000 bytes and
    // five make 300,000, over the 256 KB, although the plain text is just 150,000.
    for (const name of 'abcde') manager.upsertSkill(testSkill(name, '"'.repeat(30_000)));
    await manager.pushToSite();
    expect(manager.syncError).toBe('Your skills are over 256 KB; delete one to sync again.');
    hub.apiKey = '';
    await manager.pullFromSite();
    // The one request is the look made by the push above; without a key the pull sends nothing.
    expect([manager.syncState, site.requests]).toEqual(['offline', ['GET /api/skills']]);
  });
});

describe('a device that has yet to meet the site', () => {
  /** Makes these skills while the site is down, and then starts again. */
  async function meetLater(siteNames: string[], ...made: ReturnType<typeof testSkill>[]): Promise<Library> {
    const site = new TestSite();
    site.docs.set(KEY, { updated_at: EARLIER, skills: siteNames.map((name) => testSkill(name)) });
    site.isDown = true;
    const { manager } = createTestLibrary(site);
    await manager.pullFromSite();
    for (const skill of made) manager.upsertSkill(skill);
    // Drops the delayed write of the first manager, which would otherwise still be waiting when
    // the site is up again and could write in place of the second one.
    vi.clearAllTimers();
    await manager.pushToSite();
    expect(manager.syncError).toBe('HTTP 503');
    site.isDown = false;
    // Built on the same storage, so it starts with the skills that the first manager could not
    // send.
    const library = createTestLibrary(site);
    await library.manager.pushToSite();
    return library;
  }

  test("adds its skills to the account's library, and sets a namesake aside", async () => {
    // One skill for each outcome: "a" is the same on both sides and causes no clash, "b" differs,
    // so the site's text stays and ours is set aside, and "c" is new and is added at the end.
    const { site } = await meetLater(['a', 'b'], testSkill('a'), testSkill('b', 'Mine'), testSkill('c'));
    expect(site.docs.get(KEY)?.skills).toMatchObject([testSkill('a'), testSkill('b'), testSkill('c')]);
    expect(loadMirror(KEY).setAside).toMatchObject([{ reason: 'clash', skill: testSkill('b', 'Mine') }]);
    expect(document.getElementById('toasts')?.textContent).toContain('1 skill was not added to your account');
  });

  test('keeps what a full library has no room for', async () => {
    // The site holds 19 skills, so "y" becomes the twentieth and "z" finds no room.
    const { manager } = await meetLater([...'abcdefghijklmnopqrs'], testSkill('y'), testSkill('z'));
    expect(slugsOf(manager.userSkills).at(-1)).toBe('y');
    expect(manager.setAside).toMatchObject([{ reason: 'full', skill: { slug: 'z' } }]);
  });

  test('joins them again when the site refused them and another device changed the library', async () => {
    const site = new TestSite();
    site.docs.set(KEY, { updated_at: EARLIER, skills: ['a', 'b', 'c'].map((name) => testSkill(name)) });
    site.writes = 'refused';
    const first = createTestLibrary(site).manager;
    first.upsertSkill(testSkill('b', 'Mine'));
    first.upsertSkill(testSkill('d'));
    await first.pullFromSite();
    // The join is kept here although the site refused it, so the next manager starts from a list
    // that mixes the site's skills with this device's.
    expect([first.syncState, slugsOf(first.userSkills)]).toEqual(['error', ['a', 'b', 'c', 'd']]);

    site.docs.set(KEY, { updated_at: LATER, skills: [testSkill('c', 'Edited'), testSkill('e')] });
    site.writes = 'answered';
    const { manager } = createTestLibrary(site);
    await manager.pullFromSite();
    // "a" and "b" are gone from the site's newer copy and must not return merely because the
    // refused join contained them. Of that list just "d" was this device's own.
    const joined = [testSkill('c', 'Edited'), testSkill('e'), testSkill('d')];
    expect([manager.syncState, manager.userSkills]).toMatchObject(['synced', joined]);
    expect(site.docs.get(KEY)?.skills).toMatchObject(joined);
    expect(manager.setAside).toMatchObject([{ reason: 'clash', skill: testSkill('b', 'Mine') }]);
  });

  test.each(['refused', 'unapplied'] as const)(
    'goes on from the joined library while its write is %s',
    async (writes) => {
      const site = new TestSite();
      site.docs.set(KEY, { updated_at: EARLIER, skills: ['a', 'b'].map((name) => testSkill(name)) });
      site.writes = writes;
      const { manager } = createTestLibrary(site);
      manager.upsertSkill(testSkill('c'));
      await manager.pullFromSite();
      expect(manager.syncState).toBe('error');
      // The faked clock does not move by itself, so without this step the edits would carry the
      // same time as the join.
      vi.advanceTimersByTime(1);
      manager.removeSkill('a');
      manager.upsertSkill(testSkill('b', 'Edited'));
      manager.upsertSkill(testSkill('c', 'Edited'));
      site.writes = 'answered';
      await createTestLibrary(site).manager.pullFromSite();
      expect(site.docs.get(KEY)?.skills).toMatchObject([testSkill('b', 'Edited'), testSkill('c', 'Edited')]);
      // The edits were made on top of the joined library, so they are later changes to known texts
      // and not clashes with the site.
      expect(loadMirror(KEY).setAside).toEqual([]);
    },
  );

  test('adds only what the site takes: its limit counts the document, not the files', async () => {
    const quotes = '"'.repeat(30_000);
    const site = new TestSite();
    site.docs.set(KEY, { updated_at: EARLIER, skills: ['a', 'b'].map((name) => testSkill(name, quotes)) });
    const library = createTestLibrary(site);
    for (const name of ['c', 'd', 'e']) library.manager.upsertSkill(testSkill(name, quotes));
    await untilSynced(library);
    // At about 60,000 bytes each in JSON, four skills make 240,000 and fit, while a fifth would
    // make 300,000. So "e" is refused for its size, far below the number of skills allowed.
    expect(slugsOf(site.docs.get(KEY)?.skills as [])).toEqual(['a', 'b', 'c', 'd']);
    expect(library.manager.setAside).toMatchObject([{ reason: 'full', skill: { slug: 'e' } }]);
  });
});

describe('a newer library of another device', () => {
  test('sets aside what both have changed, once, and takes the rest', async () => {
    const { manager, site } = await syncedLibrary('deleted', 'edited', 'both');
    // In each round the site's copy is newer and has another text for "both". The second copy also
    // lacks the skill added in the first round, which was at the site by then, so it counts as
    // deleted there.
    for (const updated_at of ['2998', '2999']) {
      manager.upsertSkill(testSkill('both', 'Mine'));
      manager.upsertSkill(testSkill(`new ${updated_at}`));
      const theirs = [testSkill('edited', 'Theirs'), testSkill('both', updated_at)];
      site.docs.set(KEY, { updated_at, skills: theirs });
      await manager.pullFromSite();
      expect(manager.userSkills).toMatchObject([...theirs, testSkill(`new ${updated_at}`)]);
      // Still one entry after the second round: the same text set aside again is not listed twice.
      expect(manager.setAside).toMatchObject([{ reason: 'clash', skill: testSkill('both', 'Mine') }]);
    }
    expect(document.getElementById('toasts')?.textContent).toContain('1 skill was not added');
  });

  test('two devices that take turns set nothing aside', async () => {
    const site = new TestSite();
    const first = createTestLibrary(site);
    first.manager.upsertSkill(testSkill('a'));
    await untilSynced(first);
    // The second library must start as a device that has stored nothing.
    localStorage.clear();
    const second = createTestLibrary(site);
    for (const { manager } of [second, first, second, first]) {
      // Gives each turn a stamp and a text of its own. As each device pulls before it edits, its
      // change builds on the other's and there is nothing to clash.
      vi.advanceTimersByTime(1000);
      await manager.pullFromSite();
      manager.upsertSkill(testSkill('a', `At ${Date.now()}`));
      await manager.pushToSite();
    }
    expect([first.manager.setAside, second.manager.setAside]).toEqual([[], []]);
  });

  test.each([
    [KEY, {}, [], []],
    [KEY, { texts_at_site: [textIdOf(testSkill('old'))] }, ['late'], []],
    [KEY, { never_synced: true }, ['late', 'roblox-ui'], ['old']],
    [KEY, { updated_at: '3000' }, ['late', 'roblox-ui'], ['old']],
    ['', {}, [], ['old', 'late']],
  ])(
    'of what an earlier version stored (%j, %j), only the unsent is this device’s own',
    async (key, fields, kept, aside) => {
      const builtin = { slug: 'roblox-ui', builtin: true, enabled: false };
      const skills = [testSkill('old'), testSkill('late'), builtin];
      // The extra fields are spread last so that a row can replace the stamp.
      localStorage.setItem(skillsStorageKey(key), JSON.stringify({ updated_at: EARLIER, skills, ...fields }));
      const { manager, site } = createTestLibrary();
      site.docs.set(KEY, { updated_at: LATER, skills: [testSkill('old', 'Edited')] });
      await manager.pullFromSite();
      expect(slugsOf(loadMirror(KEY).doc.skills)).toEqual(['old', ...kept]);
      expect(slugsOf(manager.setAside.map(({ skill }) => skill))).toEqual(aside);
    },
  );
});

test('the built-in skills are fetched every six hours, and known meanwhile', async () => {
  const { manager, site } = createTestLibrary();
  site.packageFiles = PACKAGE;
  await manager.refreshBuiltins();
  expect(manager.builtins).toMatchObject([
    { slug: 'roblox-ui', alwaysOn: false },
    { name: 'Roblox VFX', alwaysOn: true },
  ]);
  // Five hours on, the stored list is still used and no request is added. The sixth hour makes it
  // due; the fetch is tried and fails, and the known list is returned.
  vi.advanceTimersByTime(5 * 3_600_000);
  await manager.refreshBuiltins();
  expect(site.requests).toHaveLength(1);
  vi.advanceTimersByTime(3_600_000);
  site.isDown = true;
  expect(await createTestLibrary(site).manager.refreshBuiltins()).toEqual(manager.builtins);
  expect(site.requests).toHaveLength(2);
});

describe('delivery', () => {
  async function connectedLibrary(): Promise<Library> {
    const library = await syncedLibrary('z', 'a');
    const { hub, manager, site } = library;
    // Copies the existing project under two more ids, so the three differ in nothing but their id
    // until a test changes one.
    hub.projects = [
      ...hub.projects,
      ...['same', 'other'].flatMap((id) => hub.projects.map((first) => ({ ...first, id, chats: [] }))),
    ];
    site.packageFiles = PACKAGE;
    await manager.refreshBuiltins();
    manager.start();
    await untilSynced(library);
    await manager.onHelperConnected();
    return library;
  }

  // Reduces each set_skills frame to its slugs, so the expected lists show both how often a list
  // was sent and what was in it.
  const pushed = ({ hub }: Library) =>
    hub.frames.flatMap((frame) => (frame.type === 'set_skills' ? [slugsOf(frame.skills).join()] : []));

  test('a list goes out once for each connection, and again when a closed socket refused it', async () => {
    const library = await connectedLibrary();
    const { hub, manager } = library;
    // The open project is another one, so its list is unchanged and nothing is sent. Opening
    // "same" gives an equal list and sends nothing either; opening "other" drops "a" and does.
    manager.setDisabledForProject('other', 'a', true);
    hub.activeProjectId = 'same';
    hub.activeProjectId = 'other';
    await manager.onHelperConnected();
    Object.assign(hub.wsManager, { state: 'closed' });
    manager.setEnabled('z', false);
    Object.assign(hub.wsManager, { state: 'open' });
    // Repeats a setting that is already stored. It still has to send, because the closed socket
    // took no list after the first call.
    manager.setEnabled('z', false);
    expect(pushed(library)).toEqual(['a,roblox-ui,z', 'roblox-ui,z', 'roblox-ui,z', 'roblox-ui']);
  });

  test('the features of a socket that has gone count for nothing', async () => {
    const { hub, manager } = createTestLibrary();
    const asking = manager.onHelperConnected();
    // Swaps the socket while the question about features is open, so the answer belongs to a
    // connection that is no longer there.
    Object.assign(hub.wsManager, { ws: {} });
    await asking;
    expect([manager.helperHasSkills(), hub.frames]).toEqual([false, []]);
  });

  test('a skill that only one project uses goes out with that project’s turns, whichever is open', async () => {
    const { hub, manager, helper } = await connectedLibrary();
    for (const project of ['default', 'same']) manager.setDisabledForProject(project, 'a', true);
    const projects = ['default', 'same', 'other'];
    const chats = projects.map((id) => createTestChat({ id: `of ${id}` }));
    for (const [index, project] of hub.projects.entries()) Object.assign(project, { chats: [chats[index]] });
    Object.assign(hub, { skillsManager: manager });
    for (const open of projects) {
      hub.activeProjectId = open;
      // The result has to be the same in each pass, whichever project is open. The second argument
      // of expect names the open project when a pass fails.
      const sent = chats.map((chat) => slugsOf(skillsFieldsFor(hub, chat)?.skills).join());
      expect(sent, open).toEqual(['roblox-ui,z', 'roblox-ui,z', 'a,roblox-ui,z']);
    }
    helper.features = [];
    await manager.onHelperConnected();
    const inlined = projects.map((id) => manager.inlinePromptFor(id)?.included);
    // Inline text follows the library's order, "z" before "a", and leaves out the built-in,
    // whereas the lists above are sorted by slug.
    expect(inlined).toEqual([['z'], ['z'], ['z', 'a']]);
  });

  test("a project with a key of its own gets that account's skills, with their fingerprint", async () => {
    const { hub, manager } = await connectedLibrary();
    const theirs = testSkill('theirs');
    // Written straight to storage, since that account has never been open here. Its switch for the
    // built-in is off, so the project gets just "theirs".
    localStorage.setItem(
      skillsStorageKey('own-key'),
      JSON.stringify({ skills: [theirs, { slug: 'roblox-ui', builtin: true, enabled: false }] }),
    );
    Object.assign(hub.projects.at(-1) ?? {}, { apiKey: 'own-key' });
    // The fingerprint is worked out asynchronously, so the first call returns an empty one instead
    // of waiting, and a later call has it.
    expect(manager.promptFieldsForProject('other')).toEqual({ skills: [theirs], skills_fingerprint: '' });
    // Compared as one string, so the order of the fields and the spacing count too, which a
    // comparison of objects would let pass.
    expect(canonicalSkillsJson([theirs])).toBe(
      '[{"slug":"theirs","name":"theirs","description":"About theirs","builtin":false,"files":{"SKILL.md":"---\\nname: theirs\\ndescription: About theirs\\n---\\nDo it so.\\n"}}]',
    );
    await vi.waitFor(() =>
      expect(manager.promptFieldsForProject('other')?.skills_fingerprint).toBe(
        'ef10d823db5e01c78681926525ae91b36d73e06550fdac3ad1a4d0758a7af7e2',
      ),
    );

    hub.activeProjectId = 'other';
    expect(slugsOf(manager.promptFieldsForProject('default')?.skills)).toEqual(['a', 'roblox-ui', 'z']);
    // With "other" open, changes go to the account of its key. The last two checks show that "new"
    // stays there and does not reach a project on the main key.
    manager.upsertSkill(testSkill('new'));
    hub.activeProjectId = 'default';
    expect(slugsOf(manager.promptFieldsForProject('other')?.skills)).toEqual(['new', 'theirs']);
    expect(slugsOf(manager.promptFieldsForProject('same')?.skills)).toEqual(['a', 'roblox-ui', 'z']);
  });

  test('an older helper gets whole skills as text while they fit, and no built-in unasked', async () => {
    const library = await connectedLibrary();
    const { manager, helper, hub } = library;
    helper.features = [];
    await manager.onHelperConnected();
    // Connecting has already sent a list, which would hide whether anything goes out from here on.
    hub.frames.length = 0;
    manager.upsertSkill(testSkill('z', 'z'.repeat(8000)));
    manager.upsertSkill(testSkill('a', 'a'.repeat(6000)));
    manager.upsertSkill(testSkill('m'));
    const inline = manager.inlinePromptFor('default');
    // The 8,000 characters of "z" fit, and the 6,000 of "a" on top do not. "a" is left out whole
    // instead of being cut, and the short "m" behind it is still tried and fits.
    expect(inline).toMatchObject({ included: ['z', 'm'], dropped: ['a'] });
    expect(inline?.text.indexOf('\n### z\nUse when: About z\n\nzzz')).toBe(138);
    // This helper gets no skill fields with a turn and no list, so the inline text is its one
    // source of skills.
    expect([manager.promptFieldsForProject('default'), hub.frames]).toEqual([null, []]);
  });
});
