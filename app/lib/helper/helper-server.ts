/**
 * Starts, watches and stops the local helper. Every start and every recovery waits for its turn in one queue, so two
 * helpers never run; a stop acts at once, and whatever then still stands in the queue starts nothing.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { errorMessage } from '../../src/js/core/errors.ts';
import { asRecord, parseJson } from '../../src/js/core/outside-values.ts';
import { SHIPPED_SERVICES } from '../../src/js/core/service-settings.ts';
import { withTimeout } from '../../src/js/core/with-timeout.ts';
import { ensureBinaryIsExecutable, validateMacBinaryArchitecture } from '../system/executable-check.ts';
import { inOrder } from '../system/in-order.ts';
import { endLeftover, forgetProcess, noteProcess } from '../system/leftover-process.ts';
import { readOutput } from '../system/log-guard.ts';
import { endProcess, endProcessNow, endsWithin, holdsPort, isPortTaken } from '../system/process-utils.ts';
import { requestText } from '../system/request.ts';
import {
  getBundledBinaryCandidates,
  getCachedBinaryPath,
  getPlatformBinaryName,
  type HelperPlaces,
  initHelperBinary,
  seedCachedBinaryFromBundled,
} from './helper-binary.ts';
import { killAllManagedHelperProcesses, killManagedMCPSidecarsNow } from './helper-processes.ts';

export { updateHelperBinary } from './helper-binary.ts';

export interface HelperOptions extends HelperPlaces {
  edgeUrl: string;
  port?: number;
  /** The user's own Anthropic key, handed to the helper in its environment only. */
  getSavedApiKey?: () => string | null | Promise<string | null>;
  timing?: Partial<HelperTiming>;
}

export interface ReadinessOptions {
  maxAttempts?: number;
  baseDelayMs?: number;
  maxDelayMs?: number;
  restartAttempts?: number;
}

interface HelperTiming {
  /** Pauses before the restarts of a series; the last one repeats. */
  restartDelaysMs: readonly number[];
  healthTimeoutMs: number;
  /** Until then an answer counts although the next checks have begun: a busy machine's helper is slow, not broken. */
  lateHealthTimeoutMs: number;
  /** For a look, out of turn, at whether a helper already answers. */
  quickHealthTimeoutMs: number;
  /** How long a helper may take to end when asked to, and when killed. */
  stopGraceMs: number;
  killGraceMs: number;
}

const UNEXPECTED_RESTART_DELAYS_MS = Object.freeze([250, 1000, 3000]);

const PORT_POLL_MS = 50;

const HELPER_TIMING: HelperTiming = {
  restartDelaysMs: UNEXPECTED_RESTART_DELAYS_MS,
  healthTimeoutMs: 1500,
  lateHealthTimeoutMs: 15_000,
  quickHealthTimeoutMs: 750,
  stopGraceMs: 6000,
  killGraceMs: 1000,
};

let options: HelperOptions | undefined;
let timing = HELPER_TIMING;
let helperServerPort = SHIPPED_SERVICES.helperPort;

/** The process started last, until it ends or is stopped. */
let helperServer: ChildProcess | undefined;
/** The current helper has passed a readiness check. */
let helperServerReady = false;
let lastStartError = '';
/** Aborted by the stop, after which no helper is wanted in this run. */
let supervision = new AbortController();
let unexpectedRestartInFlight = false;
/** Watchdog restarts since the helper was last ready. */
let unexpectedRestartAttempt = 0;
let stopping: Promise<void> = Promise.resolve();
const intentionallyStoppedProcesses = new WeakSet<ChildProcess>();

export function init(given: HelperOptions): void {
  initHelperBinary(given);
  options = given;
  timing = { ...HELPER_TIMING, ...given.timing };
  helperServerPort = given.port ?? SHIPPED_SERVICES.helperPort;
  supervision = new AbortController();
  unexpectedRestartAttempt = 0;
}

function known(): HelperOptions {
  if (!options) throw new Error('The helper was used before it was set up');
  return options;
}

export function getPort(): number {
  return helperServerPort;
}

/**
 * Empty while no helper of ours holds the port. Another user's program may sit there then, and whoever calls it hands
 * over the local token and the account key.
 */
export function getWsUrl(): string {
  return helperServerReady ? `ws://localhost:${helperServerPort}/ws` : '';
}

// --- Finding and starting -------------------------------------------------------------------------------------------

/** Runs `step` after all earlier ones, unless a stop comes first. */
function inTurn<T>(step: (signal: AbortSignal) => Promise<T>): Promise<T | undefined> {
  const { signal } = supervision;
  return inOrder('helper', () => (signal.aborted ? undefined : step(signal)));
}

/** Names the running helper to a start after a crash. */
function notePath(): string {
  return join(known().userDataPath, 'helper-process.json');
}

/** A helper that has outlived its application is nobody's, and the user needn't be asked about it. */
export function endLeftoverHelper(): Promise<void> {
  return endLeftover(notePath(), timing.stopGraceMs);
}

/** Nothing when no executable was found or it could not be started; the log says why. */
export function startHelperServer({ onPortTaken = () => {} } = {}): Promise<ChildProcess | undefined> {
  return inTurn(async (signal) => {
    lastStartError = '';
    await stopHelperServerForRecovery();
    if (await isKeptFromPort()) {
      onPortTaken();
      return undefined;
    }
    const path = (await findHelperBinary()) ?? (await seedMissingBinary());
    if (path) return spawnHelperServer(path, signal);
    reportMissingBinary();
    return undefined;
  }).catch(reportFailedStart);
}

/** Whoever answers on the port is handed the local token and the account key, so nothing starts beside a stranger. */
async function isKeptFromPort(): Promise<boolean> {
  if (!(await isPortTaken(helperServerPort))) return false;
  // The stranger may be a helper of ours that outlived a crash. Where the system lacks a tool, the port check doesn't
  // see it.
  await killAllManagedHelperProcesses(getCachedBinaryPath());
  for (const deadline = Date.now() + timing.killGraceMs; Date.now() < deadline; await delay(PORT_POLL_MS)) {
    if (!(await isPortTaken(helperServerPort))) return false;
  }
  lastStartError = `Another program listens on port ${helperServerPort}`;
  console.error(lastStartError);
  return true;
}

function reportFailedStart(error: unknown): undefined {
  lastStartError = errorMessage(error);
  console.error('Error spawning Helper server:', lastStartError);
}

async function seedMissingBinary(): Promise<string | undefined> {
  const seeded = await seedCachedBinaryFromBundled({ force: true });
  if (seeded) console.log('Retrying Helper binary lookup after force-seeding bundled binary');
  return seeded;
}

function reportMissingBinary(): void {
  lastStartError = `Helper binary not found for ${process.platform}-${process.arch}`;
  console.error(lastStartError);
}

async function getBinaryCandidates(): Promise<string[]> {
  const { isPackaged, isTest, dirname: appFolder } = known();
  const cached = getCachedBinaryPath();
  if (isPackaged && !isTest) {
    await seedCachedBinaryFromBundled();
    return [...new Set([cached, ...getBundledBinaryCandidates()])];
  }
  const name = getPlatformBinaryName();
  const candidates = [
    join(appFolder, 'bin', process.platform, name),
    resolve(appFolder, '..', name),
    resolve(appFolder, '..', 'quorvex-infra.exe'),
    resolve(appFolder, '..', 'bin', name),
    cached,
  ];
  return [...new Set(candidates)];
}

async function findHelperBinary(): Promise<string | undefined> {
  const candidates = await getBinaryCandidates();
  console.log(`Looking for Helper binary (packaged: ${known().isPackaged}):`, candidates);
  const found = candidates.find(existsSync);
  if (found) console.log('Found Helper binary at:', found);
  else console.error('Helper binary not found in any of:', candidates);
  return found;
}

async function spawnHelperServer(path: string, signal: AbortSignal): Promise<ChildProcess | undefined> {
  const flaw = await validateMacBinaryArchitecture(path);
  if (flaw) {
    lastStartError = `Invalid macOS backend binary ${path}: ${flaw}`;
    console.error(lastStartError);
    return undefined;
  }
  await ensureBinaryIsExecutable(path);
  const env = await buildEnvironment();
  // From here to the recorded process nothing waits, so a stop comes either before the start or finds the process.
  if (signal.aborted) return undefined;

  console.log('Starting Helper server:', path);
  const child =
    process.platform === 'win32'
      ? spawn(`"${path}"`, { env, stdio: ['ignore', 'pipe', 'pipe'], shell: true, windowsHide: true })
      : spawn(path, { env, stdio: ['ignore', 'pipe', 'pipe'] });
  helperServerReady = false;
  attachHelperServerLifecycle(child);
  if (child.pid !== undefined) void noteProcess(notePath(), child.pid);
  // A silent helper collects one listener for each check of its readiness.
  child.stdout.setMaxListeners(0);
  readOutput(child.stdout, (text) => console.log(`[Helper] ${text}`));
  readOutput(child.stderr, (text) => console.error(`[Helper Error] ${text}`));
  return child;
}

async function buildEnvironment(): Promise<NodeJS.ProcessEnv> {
  const { userDataPath, edgeUrl, getSavedApiKey } = known();
  let apiKey: string | null | undefined;
  try {
    apiKey = await getSavedApiKey?.();
  } catch {
    // The helper also works without the user's own key, and whoever keeps the key has logged the failure.
  }
  return {
    ...process.env,
    PORT: String(helperServerPort),
    QUORVEX_EDGE_URL: edgeUrl,
    QUORVEX_USERDATA: userDataPath,
    ...(apiKey && { ANTHROPIC_API_KEY: apiKey }),
  };
}

// --- Watching -------------------------------------------------------------------------------------------------------

function attachHelperServerLifecycle(child: ChildProcess): void {
  helperServer = child;
  child.on('error', (error) => {
    if (helperServer === child) lastStartError = error.message;
    console.error('Failed to start Helper server:', error);
    if (child.pid === undefined) clearHelperServerIfCurrent(child);
  });
  // The event is 'exit', since 'close' waits until every side process which inherited the output has ended as well.
  child.once('exit', (code, signal) => {
    const unexpected = clearHelperServerIfCurrent(child) && !intentionallyStoppedProcesses.has(child);
    const message = `Helper server exited with code ${code}`;
    if (unexpected && code !== 0) lastStartError = signal ? `${message} (signal: ${signal})` : message;
    console.log(signal ? `${message} signal ${signal}` : message);
    if (unexpected && helperServerReady) {
      helperServerReady = false;
      void scheduleUnexpectedRestart();
    }
  });
}

function clearHelperServerIfCurrent(child: ChildProcess): boolean {
  if (helperServer !== child) return false;
  helperServer = undefined;
  return true;
}

/** The watchdog: brings a helper back that ended after it was ready, as often as it takes. */
async function scheduleUnexpectedRestart(): Promise<void> {
  if (unexpectedRestartInFlight) return;
  unexpectedRestartInFlight = true;
  const { signal } = supervision;
  while (!signal.aborted && !helperServerReady) {
    const failed = helperServer;
    const delayMs = timing.restartDelaysMs[unexpectedRestartAttempt] ?? timing.restartDelaysMs.at(-1) ?? 0;
    unexpectedRestartAttempt++;
    console.warn(`[HELPER-WATCHDOG] Backend exited after readiness; recovering in ${delayMs}ms`);
    await pause(delayMs, signal);
    if (signal.aborted) break;
    try {
      if (!(await findHealthFlaw(timing.quickHealthTimeoutMs))) continue;
      await recoverHelperServerStartup({ failed, preferBundled: unexpectedRestartAttempt > 1 });
      if (helperServer && (await waitForServerReady({ restartAttempts: 0 }))) {
        console.log('[HELPER-WATCHDOG] Backend recovered');
      }
    } catch (error) {
      lastStartError = errorMessage(error);
      console.error('[HELPER-WATCHDOG] Backend recovery failed:', lastStartError);
    }
  }
  unexpectedRestartInFlight = false;
}

/** Resolves to false once every attempt and every recovery has failed, or at a stop. */
export async function waitForServerReady(given: ReadinessOptions = {}): Promise<boolean> {
  const wait = { maxAttempts: 12, baseDelayMs: 150, maxDelayMs: 1500, restartAttempts: 2, ...given };
  const { signal } = supervision;
  for (let pass = 0; ; pass++) {
    const failure = await checkUntilReady(wait, signal);
    if (signal.aborted) return false;
    if (!failure) return true;
    if (pass >= wait.restartAttempts) break;
    console.warn(
      `Helper server failed to become ready (attempt ${failure.attempt}/${wait.maxAttempts}, recovery ${pass + 1}/${wait.restartAttempts}):`,
      lastStartError || failure.reason,
    );
    const recovery = { failed: failure.helper, preferBundled: pass > 0 };
    await recoverHelperServerStartup(recovery).catch(reportFailedStart);
  }
  helperServerReady = false;
  return false;
}

interface ReadinessFailure {
  attempt: number;
  reason: string;
  /** The process that the last check was about. */
  helper?: ChildProcess;
}

/** One pass of checks; it ends early when no helper is left to wait for. */
async function checkUntilReady(
  { maxAttempts, baseDelayMs, maxDelayMs }: Required<ReadinessOptions>,
  signal: AbortSignal,
): Promise<ReadinessFailure | undefined> {
  // By any answer, also one to an earlier check.
  const ready = new AbortController();
  const over = AbortSignal.any([signal, ready.signal]);
  for (let attempt = 1; ; attempt++) {
    const helper = helperServer;
    const printed = new Promise((resolve) => helper?.stdout?.once('data', resolve));
    const check = findHealthFlaw(timing.lateHealthTimeoutMs).then((flaw) => {
      if (!flaw) ready.abort();
      return flaw;
    });
    const reason = (await withTimeout(check, timing.healthTimeoutMs)) ?? 'health request timeout';
    if (ready.signal.aborted) return undefined;
    if (!helperServer || attempt >= maxAttempts) return { attempt, reason, helper };
    const paused = pause(computeBackoffDelay(baseDelayMs, maxDelayMs, attempt), over);
    // A helper says when it listens. Asking then, out of turn, spares the user the rest of the pause.
    const hasPrinted = await Promise.race([printed.then(() => true), paused]);
    if (hasPrinted && !(await findHealthFlaw(timing.quickHealthTimeoutMs))) return undefined;
    await paused;
    if (ready.signal.aborted) return undefined;
  }
}

/** Asks the helper once. It counts as ready from then on, or the reason why it isn't comes back. */
async function findHealthFlaw(timeoutMs: number): Promise<string | undefined> {
  const asked = helperServer;
  // Somebody else may answer on the port.
  if (!asked) return 'no helper is running';
  try {
    if (!isReadyHealthResponse(await requestHealth(timeoutMs))) return 'health response did not report ready';
  } catch (error) {
    return errorMessage(error);
  }
  if (!(await holdsPort(asked.pid, helperServerPort))) return 'another program holds the port';
  // The end of a process may be told before its last answer has been read.
  if (asked !== helperServer) return 'the helper ended or was replaced meanwhile';
  helperServerReady = true;
  unexpectedRestartAttempt = 0;
  return undefined;
}

async function requestHealth(timeoutMs: number): Promise<unknown> {
  const body = await requestText(`http://127.0.0.1:${helperServerPort}/health`, {
    idleTimeoutMs: timeoutMs,
    texts: { status: (status) => `health status ${status}`, idle: () => 'health request timeout' },
  });
  return parseJson(body);
}

export function isReadyHealthResponse(answer: unknown): boolean {
  const { status, ready } = asRecord(answer);
  return status === 'healthy' && ready === true;
}

export function computeBackoffDelay(baseMs: number, maxMs: number, attempt: number): number {
  return Math.min(maxMs, baseMs * 2 ** (Math.max(attempt, 1) - 1)) + Math.floor(Math.random() * 100);
}

// --- Recovering and stopping ----------------------------------------------------------------------------------------

/**
 * Replaces a helper that failed, with `preferBundled` by the executable that ships with the application. Does nothing
 * when someone else has replaced it meanwhile.
 */
function recoverHelperServerStartup(recovery: {
  failed?: ChildProcess;
  preferBundled: boolean;
}): Promise<ChildProcess | undefined> {
  return inTurn(async (signal) => {
    if (helperServer && helperServer !== recovery.failed) return helperServer;
    console.warn('Attempting Helper server startup recovery');
    await stopHelperServerForRecovery();
    if (await isKeptFromPort()) return undefined;
    const bundled = recovery.preferBundled ? await bundledRecoveryBinary() : undefined;
    if (bundled) {
      console.warn('Starting known-good bundled Helper binary after cached binary failed readiness');
      return spawnHelperServer(bundled, signal);
    }
    const path = await findHelperBinary();
    if (path) return spawnHelperServer(path, signal);
    reportMissingBinary();
    return undefined;
  });
}

async function bundledRecoveryBinary(): Promise<string | undefined> {
  const seeded = await seedCachedBinaryFromBundled({ force: true });
  const flaw = seeded && (await validateMacBinaryArchitecture(seeded));
  if (!flaw) return seeded;
  lastStartError = `Bundled macOS backend is invalid: ${flaw}`;
  console.error(lastStartError);
  return undefined;
}

async function stopHelperServerForRecovery(): Promise<void> {
  const child = helperServer;
  if (!child) return;
  intentionallyStoppedProcesses.add(child);
  await endProcess(child);
  await waitForProcessClose(child);
  clearHelperServerIfCurrent(child);
}

/** Waits for a process to end, and kills one that takes too long. */
async function waitForProcessClose(child: ChildProcess): Promise<void> {
  if (await endsWithin(child, timing.stopGraceMs)) return;
  child.kill('SIGKILL');
  await endsWithin(child, timing.killGraceMs);
}

/**
 * The stop at the exit of the application, for good: it returns at once, and nothing starts a helper after it until
 * the next `init`.
 */
export function killHelperServer(): void {
  supervision.abort();
  helperServerReady = false;
  const child = helperServer;
  if (child) {
    intentionallyStoppedProcesses.add(child);
    console.log('Killing Helper server PID:', child.pid);
    endProcessNow(child);
    stopping = waitForProcessClose(child).then(() => forgetProcess(notePath()));
    clearHelperServerIfCurrent(child);
  }
  if (options) killManagedMCPSidecarsNow(getCachedBinaryPath());
}

/** Ends once the helper that the stop was for has gone, by force if it takes too long. */
export function whenStopped(): Promise<void> {
  return stopping;
}

/** Ends early at a stop; the caller then finds the signal set. */
async function pause(ms: number, signal: AbortSignal): Promise<void> {
  await delay(ms, undefined, { signal }).catch(() => {});
}
