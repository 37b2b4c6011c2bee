import type { Hub } from '../core/hub.ts';
import { shellBridge } from '../core/platform.ts';

export function wireIpc({ rojoManager }: Hub): void {
  const bridge = shellBridge();
  bridge?.onRojoStopped?.(({ code, error }) => {
    console.log('[ROJO] Server stopped:', { code, error });
    rojoManager.running = false;
    rojoManager.updateButton();
    if (error && code !== 0) rojoManager.showError('Rojo server stopped unexpectedly', error);
  });
  bridge?.onRojoLog?.(({ type, message }) => rojoManager.addLog(type, message));
}
