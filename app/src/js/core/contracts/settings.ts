/** The settings page, account settings, skills and MCP connections, as other features use them. */
import type { PromptSkill } from '../../protocol/frames.ts';
import type { DiffTheme } from '../records.ts';

/** How the edge came to tell values: asked at a load, by itself, or in answer to a write. */
export type EdgeSource = 'edge_load' | 'edge_ws' | 'edge_write_response';

export interface AccountBalance {
  /** `managed_ai_credits`, `quorvex_actions`, or what else the edge may name. */
  type: string;
  label: string;
  remaining: number;
  limit: number | null;
  hasMeter: boolean;
}

export interface SettingsApi {
  open(): void;
  close(): void;
  /** Closes the page, but what waits for Save is there again at the next opening. */
  leave(): void;
  save(): Promise<void>;
  applyDiffTheme(theme?: DiffTheme | string): void;
  /**
   * Gives composer and counter to the account of this key: the open chat's unless given, and without one the active
   * project's. Does nothing while they have it, so it may be called whenever that could have changed.
   */
  showAccount(key?: string): void;
  /** Gives an account that was never seen a moment to tell its choices. */
  learnChoices(key: string): Promise<void>;
  /** For the account on screen. Never rejects. */
  loadFromEdge(options?: { timeoutMs?: number; refreshManagedCredits?: boolean }): Promise<void>;
  syncAutoPlaytestToEdge(): void;
  /** The user's choice stays in force when the write fails or the edge answers otherwise. */
  syncUseQuorvexCreditsToEdge(value: boolean): void;
  /** The values belong to the account on screen unless a key is given. */
  applySettingsValues(values: unknown, source: EdgeSource, key?: string): void;
  /** Shows the balance of an account payload; false when it holds none. */
  applyAccountBalancePayload(payload: unknown): boolean;
  /** Takes a charge off the shown balance at once. */
  applyOptimisticCharge(charge: number): void;
  refreshActions(): Promise<unknown>;
  updateActionsDisplay(): void;
  syncActiveApiKeyToServerBridge(): void;
  onHelperConnected(): void;
  updatePluginStatus(): Promise<void>;
  installPlugin(): Promise<void>;
  openAdvancedInputSetup(): void;
}

export interface SettingsNavApi {
  bind(): void;
}

export interface SkillPromptFields {
  skills: PromptSkill[];
  skills_fingerprint: string;
}

export interface SkillsManagerApi {
  start(): void;
  onHelperConnected(): Promise<void>;
  handleApiKeyChange(): void;
  forgetProject(projectId: string): void;
  /** Draws the skills page of the settings afresh, loading it the first time. Never rejects. */
  openPanel(): Promise<void>;
  helperHasSkills(): boolean;
  /** The skills that go out with a turn, when the helper takes them. */
  promptFieldsForProject(projectId: string | null): SkillPromptFields | null;
  /** For a helper that doesn't: the skills as text of the custom prompt. */
  inlinePromptFor(projectId: string | null): { text: string } | null;
}
