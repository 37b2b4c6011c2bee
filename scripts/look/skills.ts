/*
 * Fills the skills library and takes the settings through its lists, editors, imports and
 * refusals. Skills are put in through `app.skillsManager` before the settings are opened, and
 * links and files then go through the controls of the page. Faults are pushed onto a peer just
 * before the step that is to meet them; pushed earlier, a `*` route would also catch the requests
 * of the steps before.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { AppRun } from '../../test/app-kit.ts';
import {
  chooseSkillFile,
  confirmCard,
  openSkills,
  previewLink,
  SAMPLE_REPO,
} from '../../test/skills-steps.ts';
import type { FeatureLook, Show } from '../look-feature.ts';

/**
 * The controls are found by these names in kebab case: "UI layout rules" is
 * `project:ui-layout-rules` and `edit:ui-layout-rules`. A new name here needs new selectors below.
 */
const SKILLS = [
  ['UI layout rules', 'How to build and lay out ScreenGuis in this game. Use for any UI work.'],
  ['Our naming rules', 'Names of scripts, remotes and attributes.'],
  [
    'Saving player data without losing any of it when servers close',
    'Session locks, retries with a growing pause, and what to do in BindToClose. Use whenever a script reads or writes a DataStore, however small the change seems.',
  ],
] as const;

/**
 * Runs from "Zone 1" at index 0 to "Zone 20" at index 19, so no name comes twice.
 */
const FULL_LIBRARY = Array.from(
  { length: 20 },
  (_, index) => [`Zone ${index + 1}`, 'How this zone is built.'] as const,
);

async function addSkills(
  run: AppRun,
  skills: readonly (readonly [string, string])[],
  bytes = 900,
): Promise<void> {
  // The line is 35 bytes long with its line break, and `repeat` drops a fraction: 900 / 35 is
  // 25.7, which gives 25 lines or 875 bytes.
  const files = {
    'SKILL.md': 'Keep every element inside a Frame.\n'.repeat(bytes / 35),
    'theme.md': '# Theme',
  };
  const records = skills.map(([name, description]) => ({ name, description, files }));
  // JSON can be read as a script literal, so the records travel inside the source text and need no
  // quoting of their own.
  await run.page.evaluate(
    `${JSON.stringify(records)}.map((record) => app.skillsManager.upsertSkill(record))`,
  );
}

/**
 * The browser cuts a value that is too large down to the furthest scroll position.
 */
const scrollToEnd = (run: AppRun) =>
  run.page.evaluate('document.getElementById("settings-scroll").scrollTop = 1e6');

/**
 * Leaves four skills: the three from `SKILLS` and `tycoon-balance` from the sample repository,
 * which the update states rely on.
 */
async function showList(run: AppRun): Promise<void> {
  await addSkills(run, SKILLS);
  await openSkills(run);
  await previewLink(run, `${SAMPLE_REPO}/tree/main/tycoon-balance`);
  // Matches only once the button is enabled, so a preview that isn't ready can't be confirmed.
  await run.click('.skill-link-import .btn.primary:enabled');
  await run.click('[data-control="project:ui-layout-rules"]');
  await run.click('[data-control="switch:our-naming-rules"]');
}

/** Each begins with an empty library. */
const fresh = (show: Show) => ({ start: {}, show });

export const look: FeatureLook = {
  states: {
    'skills-empty': fresh(async (run) => {
      await openSkills(run);
      await run.click('[data-control="import"]');
    }),
    skills: fresh(showList),
    'skills-update': fresh(async (run) => {
      await showList(run);
      // Comes after `showList`, whose import would otherwise meet this text too, and leave nothing
      // to update.
      run.peers.faults.githubRaw.push({ route: '*', effect: 'answer', status: 200, body: 'Prices triple.' });
      await run.click('[data-control="update:tycoon-balance"]');
      await run.waitForText('Keep mine', '.skill-update');
    }),
    'skills-new': fresh(async (run) => {
      await openSkills(run);
      await run.click('[data-control="new"]');
      // Pressed with every field as the editor opened it.
      await run.click('.skill-editor .btn.primary');
    }),
    'skills-imported': fresh(async (run) => {
      await openSkills(run);
      // Resolved against the working directory, so the script has to be started from the root of
      // the project.
      await chooseSkillFile(run, resolve('test/fixtures/skill-archives/zip.zip'));
      await run.page.waitForSelector('.skill-editor');
    }),
    'skills-link': fresh(async (run) => {
      await openSkills(run);
      await previewLink(run, SAMPLE_REPO);
      await run.page.waitForSelector('.skill-candidate');
    }),
    'skills-link-busy': fresh(async (run) => {
      // Nothing is waited for after the link is given, because its answer never comes.
      run.peers.faults.github.push({ route: '*', effect: 'hang' });
      await openSkills(run);
      await previewLink(run, SAMPLE_REPO);
    }),
    'skills-full': {
      start: { switches: { older: true } },
      async show(run) {
        run.peers.faults.site.push({ route: 'GET /api/skills', effect: 'bad-gateway' });
        // 11,900 / 35 is exactly 340 lines, so the twenty skills hold 238,000 bytes of
        // instructions.
        await addSkills(run, FULL_LIBRARY, 11_900);
        await openSkills(run);
        // The failed sync has to show before the scroll, or its notice could still change the
        // height of the page.
        await run.waitForText('Sync failed', '#skills-status-container');
        await scrollToEnd(run);
      },
    },
    'skills-set-aside': fresh(async (run) => {
      // Has the name of the first skill in `SKILLS` but other text, so the two copies disagree.
      const skills = [
        { name: SKILLS[0][0], description: 'From another computer.', files: { 'SKILL.md': 'Use grids.' } },
      ];
      await addSkills(run, SKILLS);
      run.peers.faults.site.push({
        route: 'GET /api/skills',
        effect: 'answer',
        status: 200,
        json: { skills },
      });
      await openSkills(run);
      await run.waitForText('Review', '#skills-user-container');
      await run.page.waitForSelector('.toast.visible');
    }),
    /** An installed skill whose instructions have grown too long. */
    'skills-edit': fresh(async (run) => {
      await addSkills(run, SKILLS.slice(0, 1));
      await openSkills(run);
      await run.click('[data-control="edit:ui-layout-rules"]');
      await run.page.focus('#skill-body-input');
      // Puts in 35 × 2000 = 70,000 characters at once; typing them key by key would take far
      // longer.
      await run.page.keyboard.sendCharacter('Keep every element inside a Frame. '.repeat(2000));
      await run.page.$eval('.skill-editor', (editor) => editor.scrollIntoView({ block: 'end' }));
    }),
    'skills-import-refused': fresh(async (run) => {
      const folder = join(run.userData, 'rules');
      // Fails if the folder exists, so each run needs user data of its own.
      await mkdir(folder);
      // 11 × 9000 = 99,000 bytes.
      await writeFile(join(folder, 'SKILL.md'), 'Use grids. '.repeat(9000));
      await openSkills(run);
      await chooseSkillFile(run, folder, 'folder');
      await run.page.waitForSelector('.settings-notice.is-error');
    }),
    'skills-link-refused': fresh(async (run) => {
      await addSkills(run, FULL_LIBRARY);
      await openSkills(run);
      await previewLink(run, SAMPLE_REPO);
      await confirmCard(run);
      await run.page.waitForSelector('.settings-notice-detail');
    }),
    'skills-update-busy': fresh(async (run) => {
      await showList(run);
      // Only now, since the import within `showList` needs its answers.
      run.peers.faults.github.push({ route: '*', effect: 'hang' });
      await run.click('[data-control="update:tycoon-balance"]');
      await run.page.$eval('.skill-update', (card) => card.scrollIntoView({ block: 'nearest' }));
    }),
  },
};
