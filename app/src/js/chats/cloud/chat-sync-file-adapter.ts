/** The way to an agent's own transcript of a chat, which only the helper can find and read. Nothing here rejects. */
import type { ChatCommitDescriptor } from '../../core/contracts/chats.ts';
import { errorMessage } from '../../core/errors.ts';
import { asRecord, readText } from '../../core/outside-values.ts';
import { shellBridge } from '../../core/platform.ts';
import { type HelperStorageOptions, helperBase } from '../../link/helper-storage-adapter.ts';
import { localApiFetch } from '../../link/local-api-auth.ts';
import { readLongAnswer } from './long-answer.ts';

/** A request that never ended would keep every later commit of its chat waiting. */
const REQUEST_TIMEOUT_MS = 60_000;

type TranscriptQuery = Omit<ChatCommitDescriptor, 'projectId' | 'quorvex_chat_file'>;

/** The helper's own fields pass through, for the caller to check. `content` is still escaped, as it stood in the answer. */
type FileAnswer =
  | { success: true; content: Blob | null; [field: string]: unknown }
  | { success: false; error: string; code: string };

export interface ChatSyncFileAdapter {
  resolveFiles(query: TranscriptQuery): Promise<FileAnswer>;
  readFile(filePath: string): Promise<FileAnswer>;
}

type Options = Omit<HelperStorageOptions, 'timeoutMs'>;

export function createShellChatSyncFileAdapter(options: Options = {}): ChatSyncFileAdapter {
  return {
    resolveFiles: ({ provider, chatId, claudeSessionId, codexThreadId, projectDir }) => {
      const body = { provider, chatId, claudeSessionId, codexThreadId, projectDir };
      return post('/chat-sync/resolve', body, 'SYNC_FILE_RESOLVE_FAILED', options);
    },
    readFile: (filePath) => post('/chat-sync/read', { filePath }, 'SYNC_FILE_READ_FAILED', options),
  };
}

async function post(route: string, body: object, routeCode: string, options: Options): Promise<FileAnswer> {
  const failure = (error: string, code?: unknown) =>
    ({ success: false, error, code: readText(code) || routeCode }) as const;
  const { fetchImpl, getWsUrl, bridge = shellBridge() } = options;
  try {
    const response = await localApiFetch(
      `${await helperBase(bridge, getWsUrl)}${route}`,
      {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify(body),
        signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
      },
      { fetchImpl, bridge },
    );
    const { text, content } = await readLongAnswer(response);
    const answer = asRecord(text ? JSON.parse(text) : null);
    const error = readText(answer.error);
    if (!response.ok) return failure(error || `Chat sync request failed (${response.status})`, answer.code);
    if (!text) return failure('Empty chat sync response');
    return answer.success === true ? { ...answer, success: true, content } : failure(error, answer.code);
  } catch (error) {
    if (error instanceof SyntaxError) return failure('Invalid chat sync response');
    return failure(errorMessage(error));
  }
}
