import type { Hub } from '../core/hub.ts';
import { shellBridge } from '../core/platform.ts';

export function wireIpc({ rojoManager }: Hub): void {
  const bridge = shellBridge();
  bridge?.onRojoStopped?.(({ code, error }) => {
    console.log('[ROJO] Server stopped:', { code, error });
    // The next server may run by now: an end is told once the last output has been read.
    void rojoManager.checkStatus();
    if (error && code !== 0) rojoManager.showError('Rojo server stopped unexpectedly', error);
  });
  bridge?.onRojoLog?.(({ type, message }) => rojoManager.addLog(type, message));
}
