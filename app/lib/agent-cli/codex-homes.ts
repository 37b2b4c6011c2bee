import { homedir } from 'node:os';
import { join } from 'node:path';

/** The folders in which a Codex CLI of this user may keep its sign-in and its sessions, the likeliest first. */
export function getCodexHomes(): string[] {
  const named = process.env.CODEX_HOME?.trim();
  const profile = process.env.USERPROFILE?.trim();
  const homes = [
    ...(named ? [named] : []),
    join(homedir(), '.codex'),
    ...(profile ? [join(profile, '.codex')] : []),
  ];
  return [...new Set(homes)];
}
