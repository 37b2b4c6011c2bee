/** What a user does on the skills page, for tests and pictures. */
import type { AppRun } from './app-kit.ts';

/** The local GitHub has it. */
export const SAMPLE_REPO = 'github.com/quorvex-samples/skills';

export async function openSkills(run: AppRun): Promise<void> {
  await run.click('#btn-settings');
  await run.click('[data-settings-section="skills"]');
  await run.page.waitForFunction(
    'document.querySelector("[data-slug=roblox-vfx]") && app.skillsManager.syncState !== "syncing"',
  );
}

export const confirmCard = (run: AppRun) => run.click('.skill-card .btn.primary:enabled');

export async function writeSkill(
  run: AppRun,
  name: string,
  description: string,
  body: string,
): Promise<void> {
  await run.click('[data-control="new"]');
  await run.page.keyboard.type(name);
  await run.page.type('#skill-description-input', description);
  await run.page.type('#skill-body-input', body);
  await confirmCard(run);
}

export async function previewLink(run: AppRun, link: string): Promise<void> {
  await run.click('[data-control="link"]');
  await run.page.keyboard.type(link);
  await run.page.keyboard.press('Enter');
}

export async function chooseSkillFile(
  run: AppRun,
  path: string,
  item: 'file' | 'folder' = 'file',
): Promise<void> {
  await run.click('[data-control="import"]');
  const [chooser] = await Promise.all([
    run.page.waitForFileChooser(),
    run.click(`.skill-import-menu .menu-item:${item === 'folder' ? 'first' : 'last'}-child`),
  ]);
  await chooser.accept([path]);
}
