/** The skill library of the account whose key is in effect. */

import { accountIdForApiKey } from '../core/account-key.ts';
import type { SkillPromptFields, SkillsManagerApi } from '../core/contracts/settings.ts';
import { errorMessage } from '../core/errors.ts';
import type { Hub } from '../core/hub.ts';
import type { Project } from '../core/records.ts';
import { counted } from '../core/text.ts';
import { fetchHelperFeatures } from '../link/helper-features.ts';
import { resolveEdgeUrlForApiKey, resolveSiteUrlForApiKey } from '../setup/sign-in/api-validation.ts';
import { showNoticeToast } from '../ui/notice-toast.ts';
import { SkillDelivery } from './delivery/skill-delivery.ts';
import { type InlineSkills, renderInlineSkills } from './delivery/skill-payloads.ts';
import { bytesOfSkills, type Skill, type SkillsDocument } from './format/skill-format.ts';
import { firstPaths } from './format/wording.ts';
import type { SkillImportResult } from './import/import-records.ts';
import { type BuiltinSkill, readBuiltinsCache, readPackage } from './library/builtins.ts';
import { joinSiteCopy, type SetAsideSkill } from './library/joining.ts';
import * as changes from './library/library-changes.ts';
import { loadMirror, type Mirror, saveMirror, takeLeftSkills } from './library/mirror.ts';
import { isSameOutline, outlineOf, textIdOf } from './library/outline.ts';
import { SiteSync, type SyncState } from './library/site-sync.ts';
import type { InlineStatus, SkillsLibrary } from './library/skills-library.ts';
import { loadSkillsBundle, panelOpener } from './load-bundle.ts';

const REQUEST_TIMEOUT_MS = 30_000;

export interface SkillsManagerOptions {
  fetchImpl?: typeof fetch;
  readFeatures?: typeof fetchHelperFeatures;
  now?: () => number;
}

export class SkillsManager implements SkillsManagerApi, SkillsLibrary {
  builtins: readonly BuiltinSkill[];
  readonly openPanel = panelOpener(this);
  private accountKey: string;
  private mirror: Mirror;
  private started = false;
  private readonly listeners = new Set<() => void>();
  private readonly platform: Required<SkillsManagerOptions>;
  private readonly delivery: SkillDelivery;
  private readonly sync = new SiteSync({
    doc: () => this.doc,
    ensureAccount: () => this.ensureAccount(),
    canSync: () => this.accountKey !== '' && navigator.onLine,
    request: (body) => this.requestSite(body),
    adoptRemote: (site) => this.adoptRemote(site),
    noteTaken: (sent) => this.keep({ atSite: outlineOf(sent) }),
    onStateChange: () => this.tellListeners(),
  });

  constructor(
    private readonly hub: Hub,
    options: SkillsManagerOptions = {},
  ) {
    this.platform = {
      fetchImpl: (url, init) => fetch(url, init),
      readFeatures: fetchHelperFeatures,
      now: () => Date.now(),
      ...options,
    };
    this.accountKey = hub.getEffectiveApiKey().trim();
    this.mirror = loadMirror(this.accountKey);
    this.builtins = readBuiltinsCache(this.platform.now()).skills;
    this.delivery = new SkillDelivery(hub, () => {
      this.ensureAccount();
      return { accountKey: this.accountKey, doc: this.doc, builtins: this.builtins };
    });
  }

  start(): void {
    if (this.started) return;
    this.ensureAccount();
    this.started = true;
    this.hub.store.subscribe('activeProjectId', () => this.afterChange());
    addEventListener('online', () => this.askServices());
    this.askServices();
  }

  handleApiKeyChange(): void {
    this.ensureAccount();
  }

  onChange(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  // ---- reading

  get accountId(): string {
    return accountIdForApiKey(this.hub.getEffectiveApiKey());
  }

  get userSkills(): Skill[] {
    return changes.userSkillsOf(this.doc);
  }

  get setAside(): readonly SetAsideSkill[] {
    return this.mirror.setAside;
  }

  get totalBytes(): number {
    return bytesOfSkills(this.userSkills);
  }

  get syncState(): SyncState {
    return this.sync.state;
  }

  get syncError(): string {
    return this.sync.error;
  }

  activeProject(): Project | null {
    return this.hub.projectManager.getActive();
  }

  isBuiltinEnabled(slug: string): boolean {
    return this.delivery.isBuiltinEnabled(slug, this.doc);
  }

  isDisabledForProject(slug: string, projectId = this.hub.activeProjectId): boolean {
    return changes.disabledIn(this.doc, projectId).includes(slug);
  }

  async importFiles(files: readonly File[], fallbackName = ''): Promise<SkillImportResult> {
    return (await loadSkillsBundle()).importFiles(files, fallbackName);
  }

  // ---- changing

  upsertSkill(record: Partial<Skill>, replaceSlug: string | null = null): string[] {
    this.ensureAccount();
    const savedAt = new Date(this.platform.now()).toISOString();
    const saved = changes.withSkill(this.doc, record, { replaceSlug, builtins: this.builtins, savedAt });
    if ('problems' in saved) return saved.problems;
    this.change(() => saved.doc);
    return [];
  }

  removeSkill(slug: string): void {
    this.change((doc) => changes.withoutSkill(doc, slug));
  }

  setEnabled(slug: string, enabled: boolean): void {
    this.change((doc) => changes.withEnabled(doc, { slug, builtin: false, enabled }));
  }

  setBuiltinEnabled(slug: string, enabled: boolean): void {
    this.change((doc) => changes.withEnabled(doc, { slug, builtin: true, enabled }));
  }

  setDisabledForProject(projectId: string, slug: string, disabled: boolean): void {
    if (!projectId || !slug) return;
    this.change((doc) => {
      const slugs = changes.disabledIn(doc, projectId);
      return changes.withDisabledList(
        doc,
        projectId,
        disabled ? [...slugs, slug] : slugs.filter((other) => other !== slug),
      );
    });
  }

  forgetProject(projectId: string): void {
    this.change((doc) =>
      changes.disabledIn(doc, projectId).length > 0 ? changes.withDisabledList(doc, projectId, []) : doc,
    );
  }

  forgetSetAside(skill: Skill): void {
    this.keep({ setAside: this.setAsideWithout([skill]) });
    this.tellListeners();
  }

  // ---- the site and the edge

  pullFromSite(): Promise<boolean> {
    return this.sync.run();
  }

  pushToSite(): Promise<boolean> {
    return this.sync.run();
  }

  async refreshBuiltins(): Promise<readonly BuiltinSkill[]> {
    const key = this.hub.getEffectiveApiKey().trim();
    if (!key) return this.builtins;
    const cache = readBuiltinsCache(this.platform.now());
    if (cache.isFresh) {
      this.builtins = cache.skills;
      return this.builtins;
    }
    try {
      const response = await this.request(
        `${resolveEdgeUrlForApiKey(key, this.hub.config.edgeUrl)}/package`,
        key,
      );
      this.builtins = (await readPackage(response, this.platform.now())) ?? this.builtins;
      this.afterChange();
    } catch (error) {
      console.warn('[SKILLS] Could not load built-in skills:', errorMessage(error));
    }
    return this.builtins;
  }

  // ---- the agent

  async onHelperConnected(): Promise<void> {
    const { wsManager, wsUrl } = this.hub;
    const socket = wsManager.ws;
    const features = await this.platform.readFeatures(wsUrl);
    // The newer socket asks for itself.
    if (wsManager.ws !== socket) return;
    this.delivery.setHelperFeatures(features);
    this.afterChange();
  }

  helperHasSkills(): boolean {
    return this.delivery.helperHasSkills;
  }

  promptFieldsForProject(projectId: string | null): SkillPromptFields | null {
    return this.delivery.promptFieldsForProject(projectId);
  }

  inlinePromptFor(projectId: string | null): InlineSkills | null {
    return this.helperHasSkills()
      ? null
      : renderInlineSkills(this.delivery.enabledSkillsForProject(projectId));
  }

  inlineStatus(projectId = this.hub.activeProjectId): InlineStatus {
    const skills = this.delivery.enabledSkillsForProject(projectId);
    return { ...renderInlineSkills(skills), active: !this.helperHasSkills() && skills.length > 0 };
  }

  // ---- the steps behind all of these

  private get doc(): SkillsDocument {
    return this.mirror.doc;
  }

  private ensureAccount(): void {
    const key = this.hub.getEffectiveApiKey().trim();
    if (key !== this.accountKey) this.switchAccount(key);
  }

  private switchAccount(key: string): void {
    this.sync.reset();
    this.accountKey = key;
    this.mirror = loadMirror(key);
    this.delivery.forgetPushed();
    this.afterChange();
    if (this.started) this.askServices();
  }

  /** Runs after a sign-in too: a first start has no key to ask for the built-in skills with. */
  private askServices(): void {
    void this.refreshBuiltins();
    void this.pullFromSite();
  }

  /** An edit that gives the same document back changes nothing. */
  private change(edit: (doc: SkillsDocument) => SkillsDocument): void {
    this.ensureAccount();
    const doc = edit(this.doc);
    if (doc === this.doc) return;
    this.keep({ doc: this.stamped(doc) });
    this.sync.scheduleWrite();
    this.afterChange();
  }

  private adoptRemote(site: SkillsDocument): boolean {
    this.takeLeftSkills();
    const atSite = outlineOf(site);
    if (!isSameOutline(atSite, this.mirror.atSite)) {
      const known = changes.withSourcesOf(this.doc, site);
      const { doc, setAside } = joinSiteCopy(known, this.doc, this.mirror.atSite);
      const hasOwnChanges = JSON.stringify(doc) !== JSON.stringify(known);
      // First, so that no skill is nowhere.
      this.addSetAside(setAside);
      this.keep({ doc: hasOwnChanges ? this.stamped(doc) : known, atSite });
      this.afterChange();
    }
    return this.doc.updated_at !== site.updated_at;
  }

  /** The site has accepted the key, so this is the account that stays. */
  private takeLeftSkills(): void {
    const { apiKey, projects } = this.hub;
    const keysInUse = [this.accountKey, apiKey, ...projects.map((project) => project.apiKey ?? '')];
    const known = this.userSkills.map(textIdOf);
    this.addSetAside(
      takeLeftSkills(keysInUse.filter(Boolean)).filter(({ skill }) => !known.includes(textIdOf(skill))),
    );
  }

  private addSetAside(setAside: readonly SetAsideSkill[]): void {
    if (setAside.length === 0) return;
    // The user may have made the same skill again.
    this.keep({ setAside: [...this.setAsideWithout(setAside.map(({ skill }) => skill)), ...setAside] });
    showSetAsideToast(setAside);
    this.tellListeners();
  }

  private setAsideWithout(others: readonly Skill[]): SetAsideSkill[] {
    const texts = others.map(textIdOf);
    return this.setAside.filter(({ skill }) => !texts.includes(textIdOf(skill)));
  }

  private stamped(doc: SkillsDocument): SkillsDocument {
    return { ...doc, updated_at: changes.timeOfChange(doc, this.platform.now()) };
  }

  private keep(changed: Partial<Mirror>): void {
    this.mirror = { ...this.mirror, ...changed };
    saveMirror(this.accountKey, this.mirror);
  }

  private afterChange(): void {
    this.ensureAccount();
    this.delivery.refreshFingerprint();
    this.delivery.pushToHelper();
    this.tellListeners();
  }

  private tellListeners(): void {
    for (const listener of this.listeners) {
      try {
        listener();
      } catch (error) {
        console.error('[SKILLS] listener failed:', error);
      }
    }
  }

  private requestSite(body?: string): Promise<Response> {
    const url = `${resolveSiteUrlForApiKey(this.accountKey, this.hub.config.siteUrl)}/api/skills`;
    const headers = { 'Content-Type': 'application/json' };
    return this.request(url, this.accountKey, body ? { method: 'PUT', headers, body } : { headers });
  }

  private request(url: string, key: string, init: RequestInit = {}): Promise<Response> {
    return this.platform.fetchImpl(url, {
      ...init,
      headers: { ...init.headers, Authorization: `Bearer ${key}` },
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    });
  }
}

/** The library is joined in the background, mostly while the settings are closed. */
function showSetAsideToast(setAside: readonly SetAsideSkill[]): void {
  showNoticeToast({
    icon: 'book-open',
    title: `${counted(setAside.length, 'skill was', 'skills were')} not added to your account`,
    detail: `Kept on this device: ${firstPaths(setAside.map(({ skill }) => skill.name))}. Review in Settings > Skills.`,
  });
}
