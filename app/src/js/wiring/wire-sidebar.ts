import type { Hub } from '../core/hub.ts';
import { onClicks } from './bind.ts';

export function wireSidebar(hub: Hub): void {
  onClicks({
    'btn-new-chat': () => hub.createNewChat(),
    'btn-start-chat': () => hub.createNewChat(),
    'btn-new-project': () => hub.createNewProject(),
    'btn-collapse-sidebar': () => hub.toggleSidebar(),
    'btn-expand-sidebar': () => hub.toggleSidebar(),
  });
}
