/** The skills page with its importers: what the page loads when the settings first open. */

import { importFiles } from './import/skill-import.ts';
import { SkillsSettingsPanel } from './panel/skills-settings.ts';

const bundle = { SkillsSettingsPanel, importFiles };

export type SkillsBundle = typeof bundle;

declare global {
  var quorvexSkills: SkillsBundle | undefined;
}

globalThis.quorvexSkills = bundle;
