import { expect, test, vi } from 'vitest';
import type { OutboundFrame } from '../protocol/frames.ts';
import { QuorvexHarness } from './index.ts';

test('the interpreter is loaded with the first command that finds its bundle', async () => {
  const send = vi.fn((_frame: OutboundFrame | string) => true);
  const harness = new QuorvexHarness({ wsManager: { ws: null, send } });
  const run = async (command: string) => {
    send.mockClear();
    harness.handleMessage({ type: 'quorvex_harness_request', request_id: 'r', command, workdir: '/' });
    await vi.waitFor(() => expect(send).toHaveBeenCalled());
    return send.mock.lastCall?.[0];
  };
  // No bundle lies beside the page of the test.
  expect(await run('echo 1')).toMatchObject({ stderr: 'Quorvex Harness failed to load', exit_code: 1 });
  expect(document.querySelectorAll('script[src="harness.js"]')).toHaveLength(0);

  const { stackTraceLimit } = Error;
  await import('./runner-bundle.ts');
  expect(await run('echo $((1 + 1))')).toMatchObject({ stdout: '2\n', exit_code: 0 });
  expect(Error.stackTraceLimit).toBe(stackTraceLimit);
});
