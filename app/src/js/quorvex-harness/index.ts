import type { QuorvexHarnessApi } from '../core/contracts/harness.ts';
import type { WebSocketManagerApi } from '../core/contracts/link.ts';
import { errorMessageOr } from '../core/errors.ts';
import type { FrameOf, HarnessResponseFrame, InboundFrame } from '../protocol/frames.ts';
import { loadOnce } from '../ui/load-bundle.ts';
import type { FileRequest } from './interpreter/file-requests.ts';
import type { HarnessServices } from './interpreter/runner.ts';
import { loadRunnerBundle } from './load-runner.ts';
import { DEFAULT_TIMEOUT_MS, NO_ANSWER, readRequest } from './request.ts';
import type { HarnessRunner } from './runner-bundle.ts';
import type { HarnessParser } from './syntax/parser.ts';

/** All that the harness uses of the hub. */
interface HarnessHub {
  readonly wsManager: Pick<WebSocketManagerApi, 'send' | 'ws'>;
}

interface PendingOperation {
  resolve(answer: unknown): void;
  reject(error: Error): void;
}

function unanswered(message: string): Error {
  return Object.assign(new Error(message), { code: NO_ANSWER });
}

/** Runs the helper's command lines in the page. No process starts; files are reached through the helper alone. */
export class QuorvexHarness implements QuorvexHarnessApi {
  /** File operations that wait for the helper, by the id of their request. */
  private readonly pendingFS = new Map<string, PendingOperation>();
  /** The connection that each id was last used on: a helper that starts anew counts from the beginning. */
  private readonly connectionOf = new Map<string, WebSocket | null>();
  private readonly loadShellRunner: () => Promise<HarnessRunner>;
  private readonly loadHarnessParser: () => Promise<HarnessParser>;

  constructor(
    private readonly hub: HarnessHub,
    loadBundle: () => Promise<HarnessRunner> = loadRunnerBundle,
  ) {
    this.loadShellRunner = loadOnce(loadBundle);
    this.loadHarnessParser = loadOnce(async () => (await this.loadShellRunner()).loadParser());
  }

  handleMessage(frame: InboundFrame): boolean {
    if (frame?.type !== 'quorvex_harness_request') return false;
    this.executeRequest(frame).catch((error: unknown) => {
      const message = errorMessageOr(error, 'Harness request failed');
      this.sendResponse({
        request_id: frame.request_id,
        stdout: '',
        stderr: message,
        exit_code: 1,
        error: message,
      });
    });
    return true;
  }

  handleFSResponse(frame: InboundFrame): boolean {
    if (frame?.type !== 'quorvex_harness_fs_response') return false;
    const pending = this.pendingFS.get(frame.fs_request_id);
    // A request that isn't there any more was given up, and nobody else has a use for its answer.
    if (frame.error) pending?.reject(new Error(frame.error));
    else pending?.resolve(frame);
    return true;
  }

  /** Loads everything ahead of a command that is likely to come; a failure shows when it does. */
  warmParser(): void {
    this.loadHarnessParser().catch(() => {});
  }

  loadParser(): Promise<HarnessParser> {
    return this.loadHarnessParser();
  }

  /** Sends one file operation and gives the helper's answer. */
  requestFS(requestId: string, request: FileRequest): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const { wsManager } = this.hub;
      if (!wsManager) throw unanswered('WebSocket manager is not available');
      const id = `fs-${Date.now()}-${Math.random().toString(16).slice(2)}`;
      const settled = () => {
        clearTimeout(timer);
        this.pendingFS.delete(id);
      };
      const pending: PendingOperation = {
        resolve: (answer) => {
          settled();
          resolve(answer);
        },
        reject: (error) => {
          settled();
          reject(error);
        },
      };
      const timer = setTimeout(
        () => pending.reject(unanswered(`Timed out waiting for ${request.operation}`)),
        DEFAULT_TIMEOUT_MS,
      );
      this.pendingFS.set(id, pending);
      const sent = wsManager.send({
        type: 'quorvex_harness_fs_request',
        request_id: requestId,
        fs_request_id: id,
        ...request,
      });
      if (!sent) pending.reject(unanswered('WebSocket is not open'));
    });
  }

  private async executeRequest(frame: FrameOf<'quorvex_harness_request'>): Promise<void> {
    const arrivedAt = Date.now();
    const socket = this.hub.wsManager.ws;
    this.connectionOf.set(frame.request_id, socket);
    const services: HarnessServices = {
      loadParser: () => this.loadParser(),
      requestFS: async (requestId, request) => {
        // The turn that the line belongs to ended with its connection, and another one may be at work by now.
        if (this.hub.wsManager.ws !== socket) throw unanswered('The connection was lost');
        return this.requestFS(requestId, request);
      },
    };
    const { ShellRunner } = await this.loadShellRunner();
    const { command, ...limits } = readRequest(frame);
    const runner = new ShellRunner(services, { requestId: frame.request_id, ...limits });
    const outcome = await runner.run(command);
    if (this.connectionOf.get(frame.request_id) !== socket) return;
    this.sendResponse({
      request_id: frame.request_id,
      stdout: outcome.stdout,
      stderr: outcome.stderr,
      exit_code: outcome.exitCode,
      duration_ms: Date.now() - arrivedAt,
      error: outcome.error,
      timed_out: outcome.timedOut,
      truncated: outcome.truncated,
    });
  }

  private sendResponse(response: Omit<HarnessResponseFrame, 'type'>): void {
    this.hub.wsManager?.send({ type: 'quorvex_harness_response', ...response });
  }
}
