/** The way of a skill through the whole application: from the settings page to the helper, and to another computer. */
import { mkdir, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type AppRun, startRun } from './app-kit.ts';
import { watchFrames } from './sent-frames.ts';
import {
  chooseSkillFile,
  confirmCard,
  openSkills,
  previewLink,
  SAMPLE_REPO,
  writeSkill,
} from './skills-steps.ts';

const OWN_SLUGS = ['naming', 'lantern-rules', 'doors', 'obby-pacing', 'tycoon-balance'];

let run: AppRun;

// Each test counts the skills that there are.
beforeEach(async () => {
  run = await startRun();
});

afterEach(() => run.close());

interface SentFrame {
  type?: string;
  prompt?: string;
  custom_prompt?: string;
  skills?: { slug: string }[];
  skills_fingerprint?: string;
}

async function takeTurn(frames: SentFrame[]): Promise<SentFrame | undefined> {
  await run.click('#btn-cancel-settings');
  await run.ask('hello');
  await expect.poll(() => frames.some(({ prompt }) => prompt === 'hello')).toBe(true);
  return frames.find(({ prompt }) => prompt === 'hello');
}

/** On this computer and in the account. */
async function addSkills(...names: string[]): Promise<void> {
  for (const name of names) {
    const skill = { name, description: 'Ours.', files: { 'SKILL.md': 'Keep to it.' } };
    await run.page.evaluate(`app.skillsManager.upsertSkill(${JSON.stringify(skill)})`);
  }
  await run.page.evaluate('app.skillsManager.pushToSite()');
}

test('skills that are written, imported and installed go out with the next turn', async () => {
  const frames = await watchFrames<SentFrame>(run);
  expect(await run.page.evaluate('typeof quorvexSkills')).toBe('undefined');
  await openSkills(run);
  await writeSkill(run, 'Naming', 'For every new script.', 'Remotes end in Event.');

  await run.click('[data-control="import"]');
  await run.page.keyboard.press('Escape');
  await chooseSkillFile(run, resolve('test/fixtures/skill-archives/git-archive.zip'));
  await confirmCard(run);

  const folder = join(run.userData, 'doors');
  await mkdir(folder);
  await writeFile(join(folder, 'SKILL.md'), 'Doors open inwards.');
  await chooseSkillFile(run, folder, 'folder');
  await confirmCard(run);

  await previewLink(run, SAMPLE_REPO);
  await confirmCard(run);
  await run.waitForText('Installed 2 skills', '#skills-user-container');

  const turn = await takeTurn(frames);
  expect(turn?.skills?.map(({ slug }) => slug)).toEqual([...OWN_SLUGS, 'roblox-data', 'roblox-ui'].sort());
  expect(turn?.skills_fingerprint).toMatch(/^[0-9a-f]{64}$/);
  expect(frames.findLast(({ type }) => type === 'set_skills')?.skills).toEqual(turn?.skills);
});

test('a computer that has none gets them from the site, and its older helper gets them as text', async () => {
  await addSkills('Lantern rules', 'Doors', 'Naming');
  await run.page.evaluate(
    'Object.keys(localStorage).filter((key) => key.startsWith("quorvex_skills")).forEach((key) => delete localStorage[key])',
  );
  await run.setSwitches({ older: true });
  await run.reload();
  const frames = await watchFrames<SentFrame>(run);
  await openSkills(run);
  await run.waitForText('Older Quorvex version', '#skills-status-container');

  // A row that is drawn anew during a search is filtered like the others.
  await run.page.type('#settings-search-input', 'lantern');
  await run.page.evaluate('app.skillsManager.setEnabled("doors", false)');
  expect(await run.page.$eval('[data-slug="doors"]', (row) => row.checkVisibility())).toBe(false);

  const turn = await takeTurn(frames);
  expect(turn?.skills).toBeUndefined();
  expect(turn?.custom_prompt?.match(/(?<=^### ).*/gm)).toEqual(['Lantern rules', 'Naming']);
});

test('a switch on a computer that has slept leaves the skill that another one has written since', async () => {
  const site = async (method: 'GET' | 'PUT', body?: object) => {
    const headers = { Authorization: `Bearer ${run.peers.accountKey}`, 'Content-Type': 'application/json' };
    const address = `${run.peers.services.prod.site}/api/skills`;
    return (await fetch(address, { method, headers, body: JSON.stringify(body) })).json();
  };
  await addSkills('Naming', 'Doors');
  const doc = await site('GET');
  const written = { slug: 'desktop', name: 'Desktop', description: 'New.', files: { 'SKILL.md': 'New.' } };
  await site('PUT', {
    ...doc,
    updated_at: new Date().toISOString(),
    skills: [...doc.skills.filter(({ slug }: { slug: string }) => slug !== 'naming'), written],
  });
  await run.page.evaluate('app.skillsManager.setEnabled("doors", false)');
  const held = async () =>
    (await site('GET')).skills.map(({ slug, enabled }: Record<string, unknown>) => [slug, enabled]);
  await expect.poll(held).toContainEqual(['doors', false]);
  expect(await held()).toContainEqual(['desktop', true]);
  expect(JSON.stringify(await held())).not.toContain('naming');
});
