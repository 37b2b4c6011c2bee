/** Random stories of two computers with one account, against the plainest model of what a user expects. */

import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { randomFrom } from '../../testing/random.ts';
import type { SkillsManager } from '../skills-manager.ts';
import { testSkill } from '../testing/sample-skills.ts';
import { createTestLibrary, TestSite } from '../testing/test-library.ts';
import { textIdOf } from './outline.ts';

/** In the last one a site that denies its copy gets two first uploads. */
const STORIES = [...Array(60).keys(), 649];
const STEPS = 24;
const NAMES = ['a', 'b', 'c', 'd'];

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] }));

afterEach(() => {
  vi.useRealTimers();
  document.getElementById('toasts')?.remove();
});

interface Device {
  manager: SkillsManager;
  storage: [key: string, value: string][];
  /** The second computer's clock is behind. */
  clockOffsetMs: number;
}

class Story {
  readonly log: string[] = [];
  private readonly site = new TestSite();
  private readonly random: (below: number) => number;
  private readonly devices: Device[];
  private timeMs = Date.parse('2026-01-01');
  /** Every text that was ever saved, by its id. */
  private readonly written = new Map<string, string>();
  /** Texts that a user changed or deleted with the text in front of them. */
  private readonly ended = new Set<string>();

  constructor(story: number) {
    this.random = randomFrom(story);
    this.devices = [0, -3_600_000].map((clockOffsetMs) => {
      localStorage.clear();
      return { manager: createTestLibrary(this.site).manager, storage: [], clockOffsetMs };
    });
  }

  private async on(device: Device, act: () => unknown): Promise<void> {
    this.timeMs += 1000;
    vi.setSystemTime(this.timeMs + device.clockOffsetMs);
    localStorage.clear();
    for (const [key, value] of device.storage) localStorage.setItem(key, value);
    await act();
    device.storage = Object.entries(localStorage);
    // A write that is due comes as a step of its own, or never: the computer may go to sleep.
    vi.clearAllTimers();
  }

  private change({ manager }: Device): void {
    const name = NAMES[this.random(NAMES.length)] ?? '';
    const held = manager.userSkills.find(({ slug }) => slug === name);
    if (held && this.random(3) === 0) {
      manager.removeSkill(name);
      this.log.push(`deletes ${name}`);
    } else if (held && this.random(2) === 0) {
      manager.setEnabled(name, !held.enabled);
      this.log.push(`switches ${name}`);
      return;
    } else {
      const skill = testSkill(name, `Text ${this.written.size}`);
      this.written.set(textIdOf(skill), `${name}: text ${this.written.size}`);
      manager.upsertSkill(skill);
      this.log.push(`writes ${name}: text ${this.written.size - 1}`);
    }
    if (held) this.ended.add(textIdOf(held));
  }

  async run(): Promise<void> {
    for (let step = 0; step < STEPS; step += 1) {
      const number = this.random(2);
      const device = this.devices[number] as Device;
      this.log.push(`${'AB'[number]}`);
      await this.on(device, async () => {
        const kind = this.random(10);
        if (kind < 5) return this.change(device);
        if (kind === 5) {
          this.log.push('restarts');
          device.manager = createTestLibrary(this.site).manager;
          return;
        }
        this.site.writes = kind === 6 ? 'unanswered' : kind === 7 ? 'refused' : 'answered';
        this.site.looks = this.random(4) === 0 ? 'missing' : 'answered';
        this.log.push(`syncs, ${this.site.looks}, ${this.site.writes}`);
        await (kind === 9 ? device.manager.pullFromSite() : device.manager.pushToSite());
      });
    }
    this.site.writes = 'answered';
    this.site.looks = 'answered';
    for (const device of [...this.devices, ...this.devices]) {
      await this.on(device, () => device.manager.pushToSite());
    }
  }

  /** What a user would complain of. */
  faults(): string[] {
    const [first = [], second = []] = this.devices.map(({ manager }) => manager.userSkills.map(textIdOf));
    const setAside = this.devices.flatMap(({ manager }) =>
      manager.setAside.map(({ skill }) => textIdOf(skill)),
    );
    const texts = [...this.written];
    return [
      ...(first.join() === second.join() ? [] : ['the devices differ']),
      ...texts
        .filter(([id]) => ![...first, ...setAside].includes(id) && !this.ended.has(id))
        .map(([, text]) => `lost: ${text}`),
      ...texts
        .filter(([id]) => first.includes(id) && this.ended.has(id))
        .map(([, text]) => `came back: ${text}`),
    ];
  }
}

test('no skill is lost without being set aside, and a deleted one that has not changed stays deleted', async () => {
  const complaints: string[] = [];
  for (const number of STORIES) {
    const story = new Story(number);
    await story.run();
    const faults = story.faults();
    if (faults.length > 0) complaints.push(`story ${number}: ${faults.join('; ')}\n  ${story.log.join(' ')}`);
  }
  expect(complaints.slice(0, 3).join('\n'), `${complaints.length} stories`).toBe('');
});
