/** Signing in at the site: the browser opens its page with a secret state, and the key is fetched for that state. */
import { errorMessageOr } from '../../core/errors.ts';
import { asRecord, readText, readTrimmedText } from '../../core/outside-values.ts';
import { shellBridge } from '../../core/platform.ts';
import { withTimeout } from '../../core/with-timeout.ts';
import { localApiFetch } from '../../link/local-api-auth.ts';

const QUORVEX_LOGIN_OPEN_TIMEOUT_MS = 15_000;
const QUORVEX_LOGIN_POLL_TIMEOUT_MS = 5 * 60_000;
const POLL_INTERVAL_MS = 1000;
/** Only one question is out at a time, so one that is never answered would end the sign-in without a word. */
const POLL_ANSWER_TIMEOUT_MS = 30_000;
const FAILURES_IN_A_ROW = 8;
const NOT_FINISHED = 'Could not finish Quorvex login.';

export type LoginPhase =
  | { phase: 'idle' | 'opening' | 'waiting' | 'paused' }
  | { phase: 'failed'; error: string }
  | { phase: 'connected'; key: string };

export interface LoginSurroundings {
  siteUrl(): string;
  helperBase(): Promise<string>;
  onPhase(phase: LoginPhase): void;
}

/** One run of polling. The answers of any other than the current one are dropped. */
interface Polling {
  /** Whoever knows the state can collect the key, so it is never logged. */
  readonly quorvexLoginState: string;
  /** The helper is older than its relay. */
  quorvexLoginDirectPoll: boolean;
  quorvexLoginPollFailures: number;
  isAsking: boolean;
  /** Null while paused. */
  timers: {
    quorvexLoginPollTimer: ReturnType<typeof setInterval>;
    quorvexLoginPollTimeoutTimer: ReturnType<typeof setTimeout>;
  } | null;
}

async function openQuorvexLoginExternal(url: string): Promise<void> {
  const opening = shellBridge()?.openExternal?.(url);
  if (!opening) throw new Error('Browser login is unavailable in this build.');
  const hasOpened = opening.then(() => true);
  if (!(await withTimeout(hasOpened, QUORVEX_LOGIN_OPEN_TIMEOUT_MS))) {
    throw new Error('Browser login did not open. Try again or paste an API key below.');
  }
}

/** The key, or nothing while the user hasn't signed in yet. */
async function readKey(response: Response): Promise<string | null> {
  const body: unknown = await response.json().catch(() => {
    throw new Error('Login status returned an invalid response.');
  });
  const answer = asRecord(body);
  const error = readText(answer.error);
  if (!response.ok) throw new Error(error || `Login status failed (${response.status})`);
  if (answer.status === 'pending') return null;
  const key = answer.status === 'complete' && readTrimmedText(answer.api_key);
  if (!key) throw new Error(error || 'Login status returned an unexpected response.');
  return key;
}

export class BrowserLogin {
  /** Outlasts every failure: another click opens the same page. */
  private pending: { quorvexLoginState: string; quorvexLoginUrl: string } | null = null;
  private quorvexLoginOpenGeneration = 0;
  private polling: Polling | null = null;

  constructor(private readonly around: LoginSurroundings) {}

  async startQuorvexLoginSetup(): Promise<void> {
    this.pending ??= this.createQuorvexLoginState();
    const opening = ++this.quorvexLoginOpenGeneration;
    this.around.onPhase({ phase: 'opening' });
    try {
      await openQuorvexLoginExternal(this.pending.quorvexLoginUrl);
      if (opening === this.quorvexLoginOpenGeneration) this.startQuorvexLoginPolling();
    } catch (error) {
      if (opening !== this.quorvexLoginOpenGeneration) return;
      this.around.onPhase({ phase: 'failed', error: errorMessageOr(error, 'Could not open Quorvex login.') });
    }
  }

  /** Waits for the pending sign-in, if there is one, for the whole time again. */
  startQuorvexLoginPolling(): void {
    if (!this.pending) return void this.around.onPhase({ phase: 'idle' });
    const goesOn = this.polling?.timers || this.polling?.isAsking ? this.polling : null;
    const polling = goesOn ?? {
      ...this.pending,
      quorvexLoginDirectPoll: false,
      quorvexLoginPollFailures: 0,
      isAsking: false,
      timers: null,
    };
    this.pauseQuorvexLoginPolling();
    this.polling = polling;
    polling.timers = {
      quorvexLoginPollTimer: setInterval(() => void this.pollQuorvexLoginStatus(polling), POLL_INTERVAL_MS),
      quorvexLoginPollTimeoutTimer: setTimeout(() => {
        this.pauseQuorvexLoginPolling();
        this.around.onPhase({ phase: 'paused' });
      }, QUORVEX_LOGIN_POLL_TIMEOUT_MS),
    };
    this.around.onPhase({ phase: 'waiting' });
    void this.pollQuorvexLoginStatus(polling);
  }

  stopQuorvexLoginPolling(): void {
    this.pauseQuorvexLoginPolling();
    this.polling = null;
  }

  /** A key has come, by whichever way. */
  forget(): void {
    this.quorvexLoginOpenGeneration += 1;
    this.pending = null;
    this.stopQuorvexLoginPolling();
  }

  private createQuorvexLoginState(): { quorvexLoginState: string; quorvexLoginUrl: string } {
    const state = crypto.randomUUID();
    return {
      quorvexLoginState: state,
      quorvexLoginUrl: `${this.around.siteUrl()}/desktop-login?state=${state}`,
    };
  }

  /** A request under way still counts: the site hands a key out only once. */
  private pauseQuorvexLoginPolling(): void {
    if (!this.polling?.timers) return;
    clearInterval(this.polling.timers.quorvexLoginPollTimer);
    clearTimeout(this.polling.timers.quorvexLoginPollTimeoutTimer);
    this.polling.timers = null;
  }

  private async pollQuorvexLoginStatus(polling: Polling): Promise<void> {
    if (polling.isAsking) return;
    polling.isAsking = true;
    const signal = AbortSignal.timeout(POLL_ANSWER_TIMEOUT_MS);
    try {
      const key = await readKey(await this.askStatus(polling, signal));
      polling.quorvexLoginPollFailures = 0;
      if (!key || polling !== this.polling) return;
      this.forget();
      this.around.onPhase({ phase: 'connected', key });
    } catch (error) {
      polling.quorvexLoginPollFailures += 1;
      const triesAgain = polling.quorvexLoginPollFailures < FAILURES_IN_A_ROW && polling.timers;
      if (triesAgain || polling !== this.polling) return;
      this.stopQuorvexLoginPolling();
      this.around.onPhase({
        phase: 'failed',
        error: signal.aborted ? NOT_FINISHED : errorMessageOr(error, NOT_FINISHED),
      });
    } finally {
      polling.isAsking = false;
    }
  }

  private async askStatus(polling: Polling, signal: AbortSignal): Promise<Response> {
    const { quorvexLoginState: state } = polling;
    const siteUrl = this.around.siteUrl();
    if (!polling.quorvexLoginDirectPoll) {
      const query = new URLSearchParams({ state, site_url: siteUrl });
      const relay = `${await this.around.helperBase()}/setup/quorvex-login/status?${query}`;
      const response = await localApiFetch(relay, { cache: 'no-store', signal });
      if (response.status !== 404 && response.status !== 405) return response;
      polling.quorvexLoginDirectPoll = true;
    }
    return fetch(`${siteUrl}/api/desktop-login/status?state=${state}`, {
      cache: 'no-store',
      credentials: 'omit',
      signal,
    });
  }
}
