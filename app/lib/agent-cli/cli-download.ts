/** Downloads of the agent CLIs: large files over lines that may be poor. */

import {
  downloadToFile,
  type FileRule,
  isPassingFailure,
  type RequestRule,
  withRetries,
} from '../system/request.ts';
import type { ReportProgress } from './cli-installs.ts';

const DOWNLOAD_ACTIVITY_TIMEOUT_MS = 120_000;
const DOWNLOAD_MAX_ATTEMPTS = 3;
const DOWNLOAD_RETRY_DELAY_MS = 1500;
/** For the short texts that are asked before a download. */
export const LOOKUP_TIMEOUT_MS = 30_000;

const PASSING_SIGNS = [
  'download stalled',
  'socket hang up',
  'econnreset',
  'etimedout',
  'eai_again',
  'temporarily unavailable',
];

export interface DownloadTiming {
  stallTimeoutMs?: number;
  retryDelayMs?: number;
}

export interface CliDownload {
  cliName: string;
  url: string;
  /** The file is whole when the download ends, and gone when it fails. */
  path: string;
  rule: Pick<RequestRule, 'headers' | 'schemes' | 'redirectStatuses' | 'maxRedirects'>;
  timing: DownloadTiming;
  onPercent: (percent: number) => void;
  report: ReportProgress;
}

function isRetryableDownloadError(error: Error): boolean {
  return isPassingFailure(error, PASSING_SIGNS);
}

/** Resolves to the SHA-256 of the file. */
export function downloadToFileWithRetry(download: CliDownload): Promise<string> {
  const { cliName, url, path, timing, onPercent, report } = download;
  const { stallTimeoutMs = DOWNLOAD_ACTIVITY_TIMEOUT_MS, retryDelayMs = DOWNLOAD_RETRY_DELAY_MS } = timing;
  const rule: FileRule = {
    ...download.rule,
    idleTimeoutMs: stallTimeoutMs,
    onPercent,
    texts: {
      status: (status, address) => `HTTP ${status} downloading ${address}`,
      redirects: (address) => `Too many redirects downloading ${address}`,
      idle: (ms) => `Download stalled — no data received for ${ms / 1000} seconds`,
      html: 'Received HTML instead of binary',
    },
  };
  return withRetries(() => downloadToFile(url, path, rule), {
    attempts: DOWNLOAD_MAX_ATTEMPTS,
    retryable: isRetryableDownloadError,
    pauseMs: (attempt) => retryDelayMs * attempt,
    onRetry({ error: { message }, attempt, pauseMs }) {
      const count = `${attempt}/${DOWNLOAD_MAX_ATTEMPTS}`;
      console.warn(`${cliName} download attempt ${count} failed: ${message}. Retrying in ${pauseMs}ms...`);
      report({ status: 'retrying', attempt: attempt + 1, maxAttempts: DOWNLOAD_MAX_ATTEMPTS, message });
    },
  });
}
