import { bootstrap } from '../bootstrap.ts';
import { platform } from './electron.ts';

bootstrap(platform);
