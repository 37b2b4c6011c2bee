import type { ElementId } from '../core/element-ids.ts';
import type { Hub } from '../core/hub.ts';
import { isHideThinkingEnabled, setHideThinkingEnabled } from '../timeline/reasoning/setting.ts';
import { byId } from '../ui/dom.ts';

interface SettingsSwitch {
  id: ElementId;
  actsAt: 'change' | 'save';
  read: (hub: Hub) => boolean;
  write: (hub: Hub, enabled: boolean) => void;
}

/** The settings page's switches. The window's transparency isn't among them: the host keeps it, and answers later. */
export const SETTINGS_SWITCHES: readonly SettingsSwitch[] = [
  {
    id: 'collapse-thinking-checkbox',
    actsAt: 'change',
    read: isHideThinkingEnabled,
    write: (hub, hide) => {
      setHideThinkingEnabled(hide);
      if (hub.activeChat) hub.messageRenderer.render({ resetChunk: true });
    },
  },
  {
    id: 'task-completion-notifications-checkbox',
    actsAt: 'save',
    read: (hub) => hub.taskNotificationManager.enabled,
    write: (hub, enabled) => hub.taskNotificationManager.setEnabled(enabled),
  },
  {
    id: 'task-completion-sound-checkbox',
    actsAt: 'save',
    read: (hub) => hub.taskNotificationManager.soundEnabled,
    write: (hub, enabled) => hub.taskNotificationManager.setSoundEnabled(enabled),
  },
  {
    id: 'add-quorvex-mcp-server-checkbox',
    actsAt: 'change',
    read: (hub) => hub.isAddQuorvexMCPServerEnabled(),
    write: (hub, enabled) => hub.setAddQuorvexMCPServerEnabled(enabled),
  },
  {
    id: 'discord-rpc-checkbox',
    actsAt: 'change',
    read: (hub) => hub.isDiscordRpcEnabled(),
    write: (hub, enabled) => hub.setDiscordRpcEnabled(enabled),
  },
];

export const switchesThatActAt = (moment: SettingsSwitch['actsAt']): SettingsSwitch[] =>
  SETTINGS_SWITCHES.filter(({ actsAt }) => actsAt === moment);

export const checkboxOf = ({ id }: Pick<SettingsSwitch, 'id'>): HTMLInputElement =>
  byId(id, HTMLInputElement);
