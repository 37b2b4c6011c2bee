/** The scene that covers the window while the setup runs. It holds one screen at a time, or a sign of life between two. */
import { byId, setShown } from '../ui/dom.ts';
import { hideMainScreens, isSetupUp, SETUP_SCREENS, type SetupScreen } from '../ui/screens.ts';
import { isOnboardingComplete, skipFirstRunInDevelopment } from './onboarding-flags.ts';

/** Where each screen stands on the way that a new user is shown, counted from the account. */
const STATIONS: Readonly<Partial<Record<SetupScreen, number>>> = {
  'setup-install-screen': 1,
  'setup-auth-screen': 1,
  'plugin-setup-screen': 2,
  'studio-restart-setup-screen': 2,
  'advanced-input-setup-screen': 2,
};

const PROVIDER_SCREENS: readonly SetupScreen[] = ['setup-install-screen', 'setup-auth-screen'];

/** From the first paint on: a new user sees no workspace that is taken away a moment later. */
export function coverWorkspaceOfNewUser(): void {
  skipFirstRunInDevelopment();
  document.body.classList.toggle('is-onboarding', !isOnboardingComplete());
}

export class SetupStage {
  private screen: SetupScreen | null = null;
  private currentVisit = new AbortController();

  /** Aborts when what shows now is left or shown anew: its polls end, and its late answers are dropped. */
  get visit(): AbortSignal {
    return this.currentVisit.signal;
  }

  get isUp(): boolean {
    return isSetupUp();
  }

  get showsProviderStep(): boolean {
    return this.screen !== null && PROVIDER_SCREENS.includes(this.screen);
  }

  shows(screen: SetupScreen): boolean {
    return this.screen === screen;
  }

  show(screen: SetupScreen): void {
    const isNew = this.screen !== screen;
    this.turnTo(screen);
    this.raise();
    if (!isNew) return;
    const step = byId(screen);
    // Screen readers announce the step, and Tab begins at its first control.
    step.focus({ preventScroll: true });
    step.scrollIntoView({ block: 'start' });
  }

  /** Shows the stage empty while the next screen isn't known yet. */
  wait(): void {
    this.turnTo(null);
    this.raise();
  }

  leave(): void {
    this.turnTo(null);
    document.body.classList.remove('is-onboarding');
  }

  private raise(): void {
    hideMainScreens();
    document.body.classList.add('is-onboarding');
  }

  private turnTo(screen: SetupScreen | null): void {
    this.currentVisit.abort();
    this.currentVisit = new AbortController();
    this.screen = screen;
    for (const id of SETUP_SCREENS) setShown(id, id === screen);
    setShown('setup-wait', screen === null);
    const isReturning = isOnboardingComplete();
    setShown('btn-leave-setup', isReturning && this.showsProviderStep);
    showWay(screen && !isReturning ? STATIONS[screen] : undefined);
  }
}

function showWay(station: number | undefined): void {
  setShown('setup-way', station !== undefined);
  for (const [index, item] of [...byId('setup-way').children].entries()) {
    item.classList.toggle('is-done', index < (station ?? 0));
    item.ariaCurrent = index === station ? 'step' : null;
  }
}
