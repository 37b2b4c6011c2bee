import type { Skill } from '../format/skill-format.ts';

/** One file that is handed to the import. */
export interface ImportEntry {
  /** From where the import started; that of a chosen folder begins with the folder's own name. */
  path: string;
  /** Empty for a file that isn't Markdown, whose content is never read. */
  text?: string;
  /** An archive gives bytes in place of `text`. */
  bytes?: Uint8Array;
  /** Packed by a method other than deflate. */
  unsupported?: boolean;
  tooLarge?: boolean;
}

export interface SkillImportResult {
  /** The skill that was read; it isn't in the library yet. */
  skill: Skill | null;
  /** The files that were left out because they aren't Markdown, or have a name that a reference can't have. */
  stripped: string[];
  /** For the user. Without a skill, the first says why. */
  notices: string[];
}
