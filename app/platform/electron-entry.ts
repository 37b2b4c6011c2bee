/*
 * Starts the host on Electron and, once `bootstrap` has resolved, runs the development sign-in.
 */
import { bootstrap } from '../bootstrap.ts';
import { signInForDevelopment } from './development-account.ts';
import { platform } from './electron.ts';

void bootstrap(platform).then(signInForDevelopment);
