import { bootstrap } from '../bootstrap.ts';
import { signInForDevelopment } from './development-account.ts';
import { platform } from './electron.ts';

bootstrap(platform);
void signInForDevelopment();
