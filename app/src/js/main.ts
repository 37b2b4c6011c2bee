import { QuorvexApp } from './app.ts';
import { openSecrets } from './core/secrets.ts';
import { showSecretNotStoredToast } from './settings/not-stored-toast.ts';
import { coverWorkspaceOfNewUser } from './setup/setup-stage.ts';
import { installGlobalRendererDiagnostics } from './wiring/error-reporter.ts';
import { wireTitlebar } from './wiring/wire-titlebar.ts';

declare global {
  /** The page's one hub, for the developer console. */
  var app: QuorvexApp | undefined;
}

async function start(): Promise<void> {
  installGlobalRendererDiagnostics();
  // The window can be closed however long the start takes, and even when it fails.
  wireTitlebar();
  coverWorkspaceOfNewUser();
  globalThis.app = new QuorvexApp(await openSecrets(showSecretNotStoredToast));
}

document.addEventListener('DOMContentLoaded', () => void start());
