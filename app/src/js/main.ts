import { QuorvexApp } from './app.ts';
import { openSecrets } from './core/secrets.ts';
import { openSharedStorage } from './core/shared-storage.ts';
import { showSecretNotStoredToast } from './settings/not-stored-toast.ts';
import { coverWorkspaceOfNewUser } from './setup/setup-stage.ts';
import { ignoreHastyClicks } from './ui/clicks.ts';
import { installGlobalRendererDiagnostics } from './wiring/error-reporter.ts';
import { wireTitlebar } from './wiring/wire-titlebar.ts';

declare global {
  /** The page's one hub, for the developer console. */
  var app: QuorvexApp | undefined;
}

async function start(): Promise<void> {
  installGlobalRendererDiagnostics();
  ignoreHastyClicks();
  // The window can be closed however long the start takes, and even when it fails.
  wireTitlebar();
  coverWorkspaceOfNewUser();
  const [secrets] = await Promise.all([openSecrets(showSecretNotStoredToast), openSharedStorage()]);
  // The other page may have seen the user through the setup.
  coverWorkspaceOfNewUser();
  globalThis.app = new QuorvexApp(secrets);
}

document.addEventListener('DOMContentLoaded', () => void start());
