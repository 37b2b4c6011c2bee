import { shellBridge } from '../core/platform.ts';
import { onClicks } from './bind.ts';

export function wireTitlebar(): void {
  onClicks({
    'btn-minimize': () => shellBridge()?.minimize?.(),
    'btn-maximize': () => shellBridge()?.maximize?.(),
    'btn-close': () => shellBridge()?.close?.(),
  });
}
