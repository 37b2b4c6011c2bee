import type { Hub } from '../core/hub.ts';
import { ignoreRestOfClick } from '../ui/clicks.ts';
import { onClicks } from './bind.ts';

export function wireSidebar(hub: Hub): void {
  onClicks({
    'btn-new-chat': () => hub.createNewChat(),
    'btn-start-chat': () => {
      // The second click would take the keyboard from the composer.
      ignoreRestOfClick();
      hub.createNewChat();
    },
    // A double click makes one project.
    'btn-new-project': ({ detail }) => detail < 2 && hub.createNewProject(),
    'btn-collapse-sidebar': () => hub.toggleSidebar(),
    'btn-expand-sidebar': () => hub.toggleSidebar(),
  });
}
