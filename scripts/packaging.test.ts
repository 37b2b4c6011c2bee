/*
 * Checks what goes into an installer at three points: its description, the helper program that it
 * needs, and the folder of the built application. The tests don't depend on each other. The last
 * two work in temporary folders of their own, removed even when an expectation fails, and the last
 * runs the real build in a process of its own.
 */
import { spawnSync } from 'node:child_process';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { validateConfiguration } from 'app-builder-lib/out/util/config/config.js';
import { Arch, DebugLogger } from 'builder-util';
import { expect, test } from 'vitest';
import { beforePack } from './require-helper.mjs';

const ROOT = join(import.meta.dirname, '..');

test('the installers are described in the way that their builder reads', async () => {
  const { build } = JSON.parse(await readFile(join(ROOT, 'package.json'), 'utf8'));
  await expect(validateConfiguration(build, new DebugLogger(false))).resolves.toBeUndefined();
  // One wrong key shows that the check looks at names at all; without it, a check that accepts
  // everything would pass too.
  const misspelt = { ...build, nsis: { ...build.nsis, oneClik: false } };
  await expect(validateConfiguration(misspelt, new DebugLogger(false))).rejects.toThrow('configuration.nsis');
});

test('no installer is made without the helper for its system and processor', async () => {
  const projectDir = await mkdtemp(join(tmpdir(), 'quorvex-helpers-'));
  const packager = { projectDir, platform: { buildConfigurationKey: 'mac' } };
  // Folder and file name the processor differently: `Arch.x64` is looked for as
  // `mac-x64/quorvex-infra-amd64`. Only the arm64 file is written, so the same folder serves for
  // both outcomes.
  const pack = (arch: Arch) => beforePack({ arch, electronPlatformName: 'darwin', packager });
  try {
    await mkdir(join(projectDir, 'packaging/helper/mac-arm64'), { recursive: true });
    await writeFile(join(projectDir, 'packaging/helper/mac-arm64/quorvex-infra-arm64'), 'program');
    await expect(pack(Arch.arm64)).resolves.toBeUndefined();
    await expect(pack(Arch.x64)).rejects.toThrow('packaging/helper/mac-x64/quorvex-infra-amd64');
  } finally {
    await rm(projectDir, { recursive: true, force: true });
  }
});

test('a packaged application holds no peer, and the licence of all that it has from others', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quorvex-packaged-'));
  try {
    const { status, stderr } = spawnSync(
      process.execPath,
      [join(ROOT, 'scripts', 'build.mjs'), '--packaged'],
      {
        env: { ...process.env, QUORVEX_BUILD_DIR: folder },
        encoding: 'utf8',
      },
    );
    // The second argument is shown on failure, so the build's own error can be read.
    expect(status, stderr).toBe(0);
    const application = join(folder, 'packaged');
    // An exact list: one file more fails the test. It is sorted because `readdir` promises no
    // order.
    expect((await readdir(application)).sort()).toEqual([
      'assets',
      'main.cjs',
      'package.json',
      'preload.cjs',
      'src',
    ]);
    expect(await readdir(join(application, 'src'))).toEqual(
      expect.arrayContaining(['harness.js', 'viewer.js']),
    );
    const notices = await readFile(join(application, 'src', 'THIRD-PARTY-NOTICES.txt'), 'utf8');
    // Each notice is a rule, a name, a rule and a text. With the introduction dropped, names fall
    // on even places and texts on odd ones. A line of exactly 80 dashes within a licence would
    // shift them.
    const [, ...sections] = notices.split(/^-{80}\n/m);
    // Cuts off the version, so `marked 1.2.3` counts as `marked`; fonts have none.
    const names = sections.filter((_, index) => index % 2 === 0).map((name) => name.split(/\s/)[0]);
    expect(names).toEqual(expect.arrayContaining(['marked', 'lucide', 'three', 'gopherjs', 'mona-sans']));
    for (const text of sections.filter((_, index) => index % 2 === 1)) expect(text).toMatch(/copyright/i);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
});
