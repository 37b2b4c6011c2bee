import type { Hub } from '../core/hub.ts';
import { onClicks } from './bind.ts';

export function wireSidebar(app: Hub): void {
  onClicks({
    'btn-new-chat': () => app.createNewChat(),
    'btn-start-chat': () => app.createNewChat(),
    'btn-new-project': () => app.createNewProject(),
    'btn-collapse-sidebar': () => app.toggleSidebar(),
    'btn-expand-sidebar': () => app.toggleSidebar(),
  });
}
