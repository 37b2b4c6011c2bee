/** Tests of MCP servers: what is known of each server, and when the next one's turn comes. */
import type { McpServer } from '../../protocol/frames.ts';
import { speak } from '../../ui/speak.ts';
import { describeStatus, type HelperSetup, type TestStatus, testServer } from './helper-requests.ts';

/** Each holds a connection to the helper until its server answers, and the page has only six. */
const MAX_AT_ONCE = 2;

interface ServerTest {
  server: McpServer;
  status: TestStatus;
  hasBegun: boolean;
  cancel: AbortController;
}

export class ServerTests {
  /** By server name, the newest of each; lasts as long as the page. */
  private readonly tests = new Map<string, ServerTest>();
  private running = 0;

  constructor(
    private readonly helper: HelperSetup,
    private readonly onChange: () => void,
  ) {}

  statusOf(name: string): TestStatus | undefined {
    return this.tests.get(name)?.status;
  }

  /** An older test of the server ends: it may have been edited since. */
  start(...servers: McpServer[]): void {
    for (const server of servers) {
      this.forget(server.name);
      const cancel = new AbortController();
      this.tests.set(server.name, { server, status: 'testing', hasBegun: false, cancel });
    }
    this.fill();
    this.onChange();
  }

  forget(name: string): void {
    this.tests.get(name)?.cancel.abort();
    this.tests.delete(name);
  }

  private fill(): void {
    for (const test of this.tests.values()) {
      if (!test.hasBegun && this.running < MAX_AT_ONCE) void this.run(test);
    }
  }

  private async run(test: ServerTest): Promise<void> {
    test.hasBegun = true;
    this.running += 1;
    test.status = await testServer(this.helper, test.server, test.cancel.signal);
    this.running -= 1;
    if (!test.cancel.signal.aborted) speak(`${test.server.name}: ${describeStatus(test.status)}`);
    this.fill();
    this.onChange();
  }
}
