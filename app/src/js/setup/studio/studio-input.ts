/** Studio's MCP setting, through which playtests send raw keyboard and mouse input. None of these rejects. */
import type { SetupFlowApi, SetupResult } from '../../core/contracts/setup.ts';
import { orUnreachable } from '../helper-setup.ts';

export function getStudioMCPServerStatusFromSetup(flow: SetupFlowApi): Promise<SetupResult> {
  return orUnreachable(
    flow.getHelperSetup('/setup/studio-mcp/status'),
    'Failed to read Studio input setting',
  );
}

export function enableStudioMCPServerFromSetup(flow: SetupFlowApi): Promise<SetupResult> {
  return orUnreachable(
    flow.postHelperSetup('/setup/enable-studio-mcp'),
    'Failed to enable Studio input setting',
  );
}
