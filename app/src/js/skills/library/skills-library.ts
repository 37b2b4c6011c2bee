import type { Project } from '../../core/records.ts';
import type { InlineSkills } from '../delivery/skill-payloads.ts';
import type { Skill } from '../format/skill-format.ts';
import type { SkillImportResult } from '../import/import-records.ts';
import type { BuiltinSkill } from './builtins.ts';
import type { SetAsideSkill } from './joining.ts';
import type { SyncState } from './site-sync.ts';

export interface InlineStatus extends InlineSkills {
  /** Skills go out as text of the prompt, or would if they fitted. */
  active: boolean;
}

/** The library as the skills page uses it. Every change is saved, synced and delivered at once. */
export interface SkillsLibrary {
  /** Id of the account that a change would go to. */
  readonly accountId: string;
  readonly userSkills: readonly Skill[];
  readonly builtins: readonly BuiltinSkill[];
  readonly setAside: readonly SetAsideSkill[];
  readonly totalBytes: number;
  readonly syncState: SyncState;
  readonly syncError: string;
  /**
   * Hears of changes of the library, the built-in skills, the helper's features, the active project or the sync state.
   */
  onChange(listener: () => void): () => void;
  activeProject(): Project | null;
  helperHasSkills(): boolean;
  inlineStatus(): InlineStatus;
  isBuiltinEnabled(slug: string): boolean;
  isDisabledForProject(slug: string, projectId: string): boolean;

  /** What stands against saving it; empty when it was saved. */
  upsertSkill(record: Partial<Skill>, replaceSlug?: string | null): string[];
  removeSkill(slug: string): void;
  setEnabled(slug: string, enabled: boolean): void;
  setBuiltinEnabled(slug: string, enabled: boolean): void;
  setDisabledForProject(projectId: string, slug: string, disabled: boolean): void;
  /** Nothing happens for one that was never set aside. */
  forgetSetAside(skill: Skill): void;

  /** Changes nothing. Fails with a message for the user when an archive is refused. */
  importFiles(files: readonly File[], fallbackName?: string): Promise<SkillImportResult>;
  /** Never rejects. */
  refreshBuiltins(): Promise<readonly BuiltinSkill[]>;
  /** Never rejects: a failure becomes the sync state. */
  pullFromSite(): Promise<boolean>;
}
