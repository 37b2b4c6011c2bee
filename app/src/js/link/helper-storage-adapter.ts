/** Client of the helper's durable storage: one POST for each operation, one result record back, never an exception. */

import { errorMessage } from '../core/errors.ts';
import { readRecord } from '../core/outside-values.ts';
import { type OfferedBridge, shellBridge } from '../core/platform.ts';
import { DEFAULT_LOCAL_SERVER_BASE, wsUrlToHttpBase } from '../core/urls.ts';
import { localApiFetch } from './local-api-auth.ts';

export const STORAGE_REQUEST_TIMEOUT_MS = 30_000;

/** The helper's own answer passes through unchanged, so every field but `success` is for the caller to check. */
export interface StorageResult {
  success: boolean;
  error?: unknown;
  code?: unknown;
  /** Absent when no answer came. */
  httpStatus?: number;
  [field: string]: unknown;
}

/** A record, or its ready JSON text: a chat of many megabytes is serialised once, in steps, by its owner. */
export type StorageRequest = object | Blob;

export interface HelperStorageAdapter {
  load(request: StorageRequest): Promise<StorageResult>;
  commit(request: StorageRequest): Promise<StorageResult>;
  recover(request: StorageRequest): Promise<StorageResult>;
  listBackups(request: StorageRequest): Promise<StorageResult>;
  delete(request: StorageRequest): Promise<StorageResult>;
  sweep(request?: StorageRequest): Promise<StorageResult>;
}

export interface HelperStorageOptions {
  bridge?: Partial<OfferedBridge>;
  /** The helper's WebSocket address as the page knows it now. */
  getWsUrl?: () => string | null | undefined;
  fetchImpl?: typeof fetch;
  timeoutMs?: number;
}

export function createHelperStorageAdapter(options: HelperStorageOptions = {}): HelperStorageAdapter {
  const operation = (path: string) => (request: StorageRequest) => post(path, request, options);
  const sweep = operation('/sweep');
  return {
    load: operation('/load'),
    commit: operation('/commit'),
    recover: operation('/recover'),
    listBackups: operation('/list-backups'),
    delete: operation('/delete'),
    sweep: (request = {}) => sweep(request),
  };
}

async function post(
  path: string,
  request: StorageRequest,
  options: HelperStorageOptions,
): Promise<StorageResult> {
  const { fetchImpl, timeoutMs = STORAGE_REQUEST_TIMEOUT_MS } = options;
  const bridge = options.bridge ?? shellBridge();
  const abort = new AbortController();
  const timer = setTimeout(() => abort.abort(), timeoutMs);
  try {
    const response = await localApiFetch(
      `${await helperBase(bridge, options.getWsUrl)}/storage/v1${path}`,
      {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: request instanceof Blob ? request : JSON.stringify(request),
        signal: abort.signal,
      },
      { fetchImpl, bridge },
    );
    const answer = readRecord(await response.text());
    const fallback = response.ok ? 'Empty storage response' : `Storage request failed (${response.status})`;
    return {
      ...(answer ?? { code: 'STORAGE_REQUEST_FAILED', error: fallback }),
      success: answer?.success === true,
      httpStatus: response.status,
    };
  } catch (error) {
    const message = errorMessage(error);
    return {
      success: false,
      code: 'STORAGE_UNAVAILABLE',
      error: abort.signal.aborted ? 'Storage request timed out' : message,
    };
  } finally {
    clearTimeout(timer);
  }
}

export async function helperBase(
  bridge: Partial<OfferedBridge> | undefined,
  getWsUrl: HelperStorageOptions['getWsUrl'],
): Promise<string> {
  const known = getWsUrl?.();
  if (known) return wsUrlToHttpBase(known);
  try {
    return wsUrlToHttpBase(await bridge?.getWsUrl?.());
  } catch {
    // The usual address is the best guess without an answer of the host.
    return DEFAULT_LOCAL_SERVER_BASE;
  }
}
