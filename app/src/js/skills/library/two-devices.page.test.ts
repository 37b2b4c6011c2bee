/** Random stories of two computers and two accounts, against the plainest model of what a user expects. */

import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { randomFrom } from '../../testing/random.ts';
import type { Skill } from '../format/skill-format.ts';
import { testSkill } from '../testing/sample-skills.ts';
import { createTestLibrary, TestSite } from '../testing/test-library.ts';
import { textIdOf } from './outline.ts';

/**
 * One run plays 40 stories of 30 steps in each of its two settings.
 */
const STORIES = 40;
const STEPS = 30;
/**
 * So few names make both computers write the same slug often, which is where their copies clash.
 */
const NAMES = ['a', 'b', 'c', 'd'];
const ACCOUNTS = ['A', 'B'];

// With these three faked, no delayed write fires by itself and the clock stands still within a
// step. Promises stay real, so awaited syncs settle without the clock being moved.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] }));

afterEach(() => {
  vi.useRealTimers();
  document.getElementById('toasts')?.remove();
});

interface Device {
  library: ReturnType<typeof createTestLibrary>;
  /**
   * Both computers run in one page with one `localStorage`, so what belongs to this one is kept
   * here between its steps.
   */
  storage: [key: string, value: string][];
  /** The second computer's clock is behind. */
  clockOffsetMs: number;
}

/**
 * Plays random steps on both computers, noting in `written` and `ended` what a user would expect,
 * then signs both in to each account in turn and compares. The library is judged by its results
 * alone: texts held, set aside or missing.
 */
class Story {
  readonly log: string[] = [];
  private readonly site = new TestSite();
  private readonly random: (below: number) => number;
  private readonly devices: Device[];
  private timeMs = Date.parse('2026-01-01');
  private keys = 0;
  /** Every text that was ever saved, by its id, with the account under whose key it was written. */
  private readonly written = new Map<string, { text: string; account: string }>();
  /** Texts that a user changed or deleted with the text in front of them. */
  private readonly ended = new Set<string>();

  constructor(
    story: number,
    /** Every write is answered, no copy denied, and nobody enters another key. */
    private readonly isCalm: boolean,
  ) {
    this.random = randomFrom(story);
    // The first letter of a key names its account, so "A1" and "A7" open the same one.
    this.site.accountOf = (key) => key.charAt(0);
    this.devices = [0, -3_600_000].map((clockOffsetMs) => {
      // Without this the second library would start from what the first one left in the page.
      localStorage.clear();
      return { library: createTestLibrary(this.site, this.newKey('A')), storage: [], clockOffsetMs };
    });
  }

  private newKey(account: string): string {
    this.keys += 1;
    return `${account}${this.keys}`;
  }

  private async on(device: Device, act: () => unknown): Promise<void> {
    // After the first step of a story the first computer reads 00:00:01 UTC and the second would
    // read 23:00:01 of the day before, so a later change can carry the older date.
    this.timeMs += 1000;
    vi.setSystemTime(this.timeMs + device.clockOffsetMs);
    localStorage.clear();
    for (const [key, value] of device.storage) localStorage.setItem(key, value);
    await act();
    // Read after the await, so that what a sync stored at its end is kept too.
    device.storage = Object.entries(localStorage);
    // A write that is due comes as a step of its own, or never: the computer may go to sleep.
    vi.clearAllTimers();
  }

  /**
   * A name that is held is deleted, switched or rewritten with a chance of one third each: 1/3,
   * then half of the remaining 2/3. A name that isn't held is written.
   */
  private change({ library: { hub, manager } }: Device): void {
    const name = NAMES[this.random(NAMES.length)] ?? '';
    const held = manager.userSkills.find(({ slug }) => slug === name);
    if (held && this.random(3) === 0) {
      manager.removeSkill(name);
      this.log.push(`deletes ${name}`);
    } else if (held && this.random(2) === 0) {
      manager.setEnabled(name, !held.enabled);
      this.log.push(`switches ${name}`);
      // Switching leaves the text as it is, so it must not count as ended and may not get lost.
      return;
    } else {
      // The count of texts so far makes each one unique, as in "a: text 0" and "b: text 1", so an
      // id leads back to one writing.
      const text = `${name}: text ${this.written.size}`;
      const skill = testSkill(name, text);
      this.written.set(textIdOf(skill), { text, account: this.site.accountOf(hub.apiKey) });
      manager.upsertSkill(skill);
      this.log.push(`writes ${text}`);
    }
    if (held) this.ended.add(textIdOf(held));
  }

  private enterKey({ library: { hub, manager } }: Device, key: string): void {
    this.log.push(`enters "${key}"`);
    hub.apiKey = key;
    manager.handleApiKeyChange();
  }

  private async sync({ library: { manager } }: Device, kind: number): Promise<void> {
    const { site, isCalm } = this;
    // Of the kinds 5 to 8 that lead here, 5 and 8 go well, 7 is refused in calm stories too, and 6
    // loses its answer in the others.
    site.writes = kind === 6 && !isCalm ? 'unanswered' : kind === 7 ? 'refused' : 'answered';
    site.looks = !isCalm && this.random(4) === 0 ? 'missing' : 'answered';
    this.log.push(`syncs, ${site.looks}, ${site.writes}`);
    await manager.pullFromSite();
    // The trouble lasts for one sync; the closing syncs in `run` count on a site that answers.
    site.writes = 'answered';
    site.looks = 'answered';
  }

  private step(device: Device): unknown {
    // Of 12 kinds, 0 to 4 change a skill, 5 to 8 sync, 9 restarts, 10 has the key refused and 11
    // enters another. Calm stories draw from the first 10.
    const kind = this.random(this.isCalm ? 10 : 12);
    const key = device.library.hub.apiKey;
    if (kind < 5) return this.change(device);
    if (kind < 9) return this.sync(device, kind);
    if (kind === 9) {
      this.log.push('restarts');
      // The new library starts from the stored entries that `on` has just put back, and loses what
      // was held in memory alone.
      device.library = createTestLibrary(this.site, key);
      return;
    }
    if (kind === 10) {
      this.log.push(`"${key}" is refused from now on`);
      return this.site.refusedKeys.add(key);
    }
    // A draw of 0 signs out, 1 takes a number already given out, perhaps with the other letter,
    // and 2 or 3 fall past the end and make a new key.
    const choices = ['', `${ACCOUNTS[this.random(2)]}${this.random(this.keys) + 1}`];
    return this.enterKey(device, choices[this.random(4)] ?? this.newKey(ACCOUNTS[this.random(2)] ?? ''));
  }

  async run(): Promise<string[]> {
    for (let step = 0; step < STEPS; step += 1) {
      const number = this.random(2);
      const device = this.devices[number] as Device;
      this.log.push(`${number + 1}:`);
      await this.on(device, () => this.step(device));
    }
    const faults: string[] = [];
    for (const account of ACCOUNTS) {
      // New keys are needed because a story may have had the old ones refused.
      const keys = this.devices.map(({ library: { hub } }) =>
        this.isCalm && account === 'A' ? hub.apiKey : this.newKey(account),
      );
      // The first computer brings its changes, the second joins its own to them, and the second
      // round carries the result back.
      for (const turn of [0, 1, 0, 1]) {
        const device = this.devices[turn] as Device;
        await this.on(device, () => {
          this.enterKey(device, keys[turn] ?? '');
          return device.library.manager.pullFromSite();
        });
      }
      // Has to come before the next account is entered, as it reads what both libraries show now.
      faults.push(...this.faultsOf(account));
    }
    const found = [
      ...ACCOUNTS.flatMap((account) => (this.site.docs.get(account)?.skills ?? []) as Skill[]),
      ...this.devices.flatMap(({ library }) => library.manager.setAside.map(({ skill }) => skill)),
    ].map(textIdOf);
    // A text may be missing from both accounts and both set-aside lists if a user ended it.
    const lost = [...this.written].filter(([id]) => !found.includes(id) && !this.ended.has(id));
    return [...faults, ...lost.map(([, { text }]) => `lost: ${text}`)];
  }

  /** What a user of this account would complain of, while both devices are signed in to it. */
  private faultsOf(account: string): string[] {
    // The ids are compared in sequence, so the same skills in another order count as a difference.
    const [first = [], second = []] = this.devices.map(({ library }) =>
      library.manager.userSkills.map(textIdOf),
    );
    const crossed = first.filter((id) => this.written.get(id)?.account !== account);
    // In the other stories a deleted text may return without complaint, since keys change and
    // answers get lost there.
    const returned = this.isCalm ? first.filter((id) => this.ended.has(id)) : [];
    const textOf = (id: string) => this.written.get(id)?.text;
    return [
      ...(first.join() === second.join() ? [] : [`the devices differ in ${account}`]),
      ...crossed.map((id) => `in the wrong account: ${textOf(id)}`),
      ...returned.map((id) => `came back: ${textOf(id)}`),
    ];
  }
}

test.each([
  ['one account, nor does it come back once it was deleted', true],
  ['new keys, two accounts, and a site that loses answers and denies its copy', false],
])('no skill is lost or given to another account, with %s', async (_, isCalm) => {
  const complaints: string[] = [];
  for (let number = 0; number < STORIES; number += 1) {
    const story = new Story(number, isCalm);
    const faults = await story.run();
    if (faults.length > 0) complaints.push(`story ${number}: ${faults.join('; ')}\n  ${story.log.join(' ')}`);
  }
  // Three stories with their logs are enough to read; the message still gives the number of all
  // that failed.
  expect(complaints.slice(0, 3).join('\n'), `${complaints.length} stories`).toBe('');
});
