// The installers' builder runs this for each system and processor. By itself it only warns of a missing helper, and
// the application would then end without a word wherever the release host can't be reached.
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { Arch, InvalidConfigurationError } from 'builder-util';
import { loadModule } from './load-module.mjs';

/**
 * @param {{ arch: Arch, electronPlatformName: string,
 *   packager: { projectDir: string, platform: { buildConfigurationKey: string } } }} context
 */
export async function beforePack({ arch, electronPlatformName, packager }) {
  const { getPlatformBinaryName } = await loadModule('app/lib/helper/helper-binary.ts');
  const target = `${packager.platform.buildConfigurationKey}-${Arch[arch]}`;
  const program = `packaging/helper/${target}/${getPlatformBinaryName(electronPlatformName, Arch[arch])}`;
  if (statSync(join(packager.projectDir, program), { throwIfNoEntry: false })?.isFile()) return;
  throw new InvalidConfigurationError(`The installer needs the helper's program at ${program}.`);
}
