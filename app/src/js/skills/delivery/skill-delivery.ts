/** Gets each project's enabled skills to the agent, in the way that the connected helper understands. */

import { accountKeyOfProject } from '../../core/account-key.ts';
import type { SkillPromptFields } from '../../core/contracts/settings.ts';
import type { Hub } from '../../core/hub.ts';
import { getRaw } from '../../core/storage.ts';
import type { Skill, SkillsDocument } from '../format/skill-format.ts';
import type { BuiltinSkill } from '../library/builtins.ts';
import { disabledIn, isReplacedByUser, userSkillsOf } from '../library/library-changes.ts';
import { loadMirror, skillsStorageKey } from '../library/mirror.ts';
import { Fingerprints } from './fingerprints.ts';
import { canonicalSkillsJson, setSkillsMessage } from './skill-payloads.ts';

const SKILLS_FEATURE = 'skills_v1';
const MAX_OTHER_ACCOUNTS = 8;

/** The library of the key in effect. */
export interface LoadedLibrary {
  accountKey: string;
  doc: SkillsDocument;
  builtins: readonly BuiltinSkill[];
}

export class SkillDelivery {
  private helperFeatures: ReadonlySet<string> = new Set();
  private lastPushedKey: string | null = null;
  private readonly fingerprints = new Fingerprints();
  private readonly otherAccounts = new Map<string, { stored: string | null; doc: SkillsDocument }>();

  constructor(
    private readonly hub: Hub,
    private readonly loaded: () => LoadedLibrary,
  ) {}

  get helperHasSkills(): boolean {
    return this.helperFeatures.has(SKILLS_FEATURE);
  }

  /** Takes the features of a new connection, whose helper has no list yet. */
  setHelperFeatures(features: ReadonlySet<string>): void {
    this.helperFeatures = features;
    this.forgetPushed();
  }

  forgetPushed(): void {
    this.lastPushedKey = null;
  }

  /** Without a choice: on where the helper reads a skill when it needs it, off where it would fill every prompt. */
  isBuiltinEnabled(slug: string, doc: SkillsDocument): boolean {
    if (isReplacedByUser(doc, slug)) return false;
    return doc.skills.find((entry) => entry.builtin && entry.slug === slug)?.enabled ?? this.helperHasSkills;
  }

  enabledSkillsForProject(projectId: string | null): Skill[] {
    const doc = this.docForProject(projectId);
    const disabled = disabledIn(doc, projectId);
    return [
      ...userSkillsOf(doc).filter(({ enabled }) => enabled),
      ...this.loaded().builtins.filter(({ slug, alwaysOn }) => !alwaysOn && this.isBuiltinEnabled(slug, doc)),
    ].filter(({ slug }) => !disabled.includes(slug));
  }

  promptFieldsForProject(projectId: string | null): SkillPromptFields | null {
    if (!this.helperHasSkills) return null;
    const skills = this.enabledSkillsForProject(projectId);
    return {
      skills: setSkillsMessage(skills).skills,
      skills_fingerprint: this.fingerprintForProject(projectId, skills),
    };
  }

  refreshFingerprint(): void {
    // No other helper is sent one, which also keeps this work out of start-up.
    if (!this.helperHasSkills) return;
    const { activeProjectId, projects } = this.hub;
    for (const id of new Set([activeProjectId, ...projects.map((project) => project.id)]))
      this.fingerprintForProject(id);
  }

  /** A list that the helper has is not sent again; one that a closed socket refused is, the next time. */
  pushToHelper(): void {
    if (!this.helperHasSkills) return;
    const { wsManager, activeProjectId } = this.hub;
    const skills = this.enabledSkillsForProject(activeProjectId);
    const key = `${wsManager.ws ? 1 : 0}:${canonicalSkillsJson(skills)}`;
    if (key !== this.lastPushedKey && wsManager.send(setSkillsMessage(skills))) this.lastPushedKey = key;
  }

  private fingerprintForProject(
    projectId: string | null,
    skills = this.enabledSkillsForProject(projectId),
  ): string {
    return this.fingerprints.of(canonicalSkillsJson(skills));
  }

  private accountKeyForProject(projectId: string | null): string {
    const { hub } = this;
    const project = projectId !== hub.activeProjectId && hub.projects.find(({ id }) => id === projectId);
    return (project ? accountKeyOfProject(hub, project) : hub.getEffectiveApiKey()).trim();
  }

  /** A project that runs under another key gets that account's skills, never those of the loaded library. */
  private docForProject(projectId: string | null): SkillsDocument {
    const { accountKey, doc: loadedDoc } = this.loaded();
    const key = this.accountKeyForProject(projectId);
    if (key === accountKey) return loadedDoc;
    const stored = getRaw(skillsStorageKey(key));
    const cached = this.otherAccounts.get(key);
    if (cached?.stored === stored) return cached.doc;
    if (this.otherAccounts.size > MAX_OTHER_ACCOUNTS) this.otherAccounts.clear();
    const { doc } = loadMirror(key);
    this.otherAccounts.set(key, { stored, doc });
    return doc;
  }
}
