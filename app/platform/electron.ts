import * as electron from 'electron';
import type { HostPlatform } from './host-platform.ts';

/** The assignment is the proof that the host asks for nothing that Electron lacks. */
export const platform: HostPlatform = electron;
