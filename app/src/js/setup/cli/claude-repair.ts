/** Recognises a Claude Code that can't run, and has the helper put the latest release in its place. */
import type {
  ClaudeReinstallOptions,
  ClaudeReinstallProgress,
  SetupFlowApi,
  SetupResult,
} from '../../core/contracts/setup.ts';
import { asRecord, readText, toFiniteNumber } from '../../core/outside-values.ts';
import { shellBridge } from '../../core/platform.ts';
import { askHost, lacksRoute, orUnreachable } from '../helper-setup.ts';

const REPORT_INTERVAL_MS = 1000;
const BYTES_PER_MB = 1_048_576;
const REINSTALL_FAILED = 'Claude Code reinstall failed';

/** What the systems say of a program that is missing, cut off or crashing. */
const BROKEN_PROGRAM = [
  /not a valid (win32 )?application/i,
  /cannot find the (file|path)/i,
  /file does not exist/i,
  /no such file or directory/i,
  /is not recognized as an internal/i,
  /exec format error/i,
  /executable file not found/i,
  /%1 is not/i,
  /exit status 0xc0[0-9a-f]{5}/i,
  /crashing on launch/i,
];

export function claudeCliProbeIndicatesBroken(probe: SetupResult): boolean {
  if (probe.timed_out === true || probe.success || probe.authenticated === true) return false;
  const said = `${probe.error ?? ''} ${readText(probe.output)}`;
  return probe.installed === false || BROKEN_PROGRAM.some((pattern) => pattern.test(said));
}

/** Never rejects. Only a helper without the route leaves the work to the host. */
export async function reinstallClaudeCliViaHelper(
  post: SetupFlowApi['postHelperSetup'],
  { onProgress, signal }: ClaudeReinstallOptions = {},
): Promise<SetupResult> {
  const startedAt = Date.now();
  let newest = {};
  const report = () =>
    onProgress?.({ ...newest, elapsedSeconds: Math.max(0, Math.floor((Date.now() - startedAt) / 1000)) });
  const onEvent = (event: unknown) => {
    newest = asRecord(event);
    report();
  };
  report();
  const ticks = setInterval(report, REPORT_INTERVAL_MS);
  try {
    const request = post('/setup/reinstall-claude', undefined, { onProgress: onEvent, signal });
    const result = await orUnreachable(request, REINSTALL_FAILED);
    if (result.success) return result;
    const error = result.error ?? REINSTALL_FAILED;
    if (!lacksRoute(result)) return { ...result, error };
    return await askHost(() => shellBridge()?.installClaudeCli?.(), error);
  } finally {
    clearInterval(ticks);
  }
}

const count = (value: unknown): number => Math.max(0, toFiniteNumber(value) ?? 0);
const megabytes = (bytes: number): string => `${(bytes / BYTES_PER_MB).toFixed(1)} MB`;

function describeDownload(received: number, total: number): string {
  if (total > 0) {
    const percent = Math.min(100, Math.floor((received / total) * 100));
    return `Downloading Claude Code... ${megabytes(received)} / ${megabytes(total)} (${percent}%)`;
  }
  return received > 0
    ? `Downloading Claude Code... ${megabytes(received)} received`
    : 'Starting the Claude Code download...';
}

export function formatClaudeReinstallProgress(progress: ClaudeReinstallProgress): string {
  switch (progress.stage) {
    case 'resolving_release':
      return 'Checking the latest Claude Code release...';
    case 'fetching_manifest':
      return `Verifying Claude Code ${readText(progress.version) || 'release'} metadata...`;
    case 'downloading':
      return describeDownload(count(progress.bytes_downloaded), count(progress.total_bytes));
    case 'retrying_download':
      return `Connection interrupted. Retrying Claude Code download (${count(progress.attempt) || 2}/${count(progress.max_attempts) || 3})...`;
    case 'installing':
      return 'Download complete. Installing and verifying Claude Code...';
    default:
      return `Downloading and verifying Claude Code... ${count(progress.elapsedSeconds)}s elapsed`;
  }
}

/** How far the bar is filled. */
export function claudeInstallPercent(progress: ClaudeReinstallProgress): number {
  const total = count(progress.total_bytes);
  switch (progress.stage) {
    case 'fetching_manifest':
      return 10;
    case 'retrying_download':
      return 15;
    case 'downloading':
      return Math.min(100, 15 + (total > 0 ? (count(progress.bytes_downloaded) / total) * 80 : 0));
    case 'installing':
      return 97;
    default:
      return 5;
  }
}
