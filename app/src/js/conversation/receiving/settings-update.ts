import type { Hub } from '../../core/hub.ts';
import { isRecord } from '../../core/outside-values.ts';
import type { FrameContext } from './frame-context.ts';

/** The user has changed an account's settings elsewhere. The helper listens for those of the active project's account. */
export function onSettingsUpdate(hub: Hub, { msg }: FrameContext): void {
  const values = msg.settingsValues ?? msg.settings;
  if (!isRecord(values)) return;
  hub.settings.applySettingsValues(values, 'edge_ws', hub.getEffectiveApiKey());
  console.log('[SETTINGS] Applied settings_update from edge websocket:', values);
}
