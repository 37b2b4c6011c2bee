/** Studio's MCP setting, through which playtests send raw keyboard and mouse input. None of these rejects. */
import { atMost } from '../../core/at-most.ts';
import type { SetupFlowApi, SetupResult } from '../../core/contracts/setup.ts';
import { orUnreachable } from '../helper-setup.ts';

/** Start-up may wait for these requests. A late answer counts as "not enabled". */
const STUDIO_INPUT_TIMEOUT_MS = 4000;

async function inTime(request: Promise<SetupResult>, silentFailure: string): Promise<SetupResult> {
  return (await atMost(orUnreachable(request, silentFailure), STUDIO_INPUT_TIMEOUT_MS)) ?? { success: false };
}

export function getStudioMCPServerStatusFromSetup(flow: SetupFlowApi): Promise<SetupResult> {
  return inTime(flow.getHelperSetup('/setup/studio-mcp/status'), 'Failed to read Studio input setting');
}

export function enableStudioMCPServerFromSetup(flow: SetupFlowApi): Promise<SetupResult> {
  return inTime(flow.postHelperSetup('/setup/enable-studio-mcp'), 'Failed to enable Studio input setting');
}
