import { QuorvexApp } from './app.ts';
import { openSecrets } from './core/secrets.ts';
import { installGlobalRendererDiagnostics } from './error-reporter.ts';

declare global {
  /** The page's one hub, for the developer console. */
  var app: QuorvexApp | undefined;
}

async function start(): Promise<void> {
  installGlobalRendererDiagnostics();
  globalThis.app = new QuorvexApp(await openSecrets());
}

document.addEventListener('DOMContentLoaded', () => void start());
