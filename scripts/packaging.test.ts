import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { validateConfiguration } from 'app-builder-lib/out/util/config/config.js';
import { DebugLogger } from 'builder-util';
import { expect, test } from 'vitest';

const { build } = JSON.parse(readFileSync(join(import.meta.dirname, '..', 'package.json'), 'utf8'));

test('the installers are described in the way that their builder reads', async () => {
  await expect(validateConfiguration(build, new DebugLogger(false))).resolves.toBeUndefined();
  const misspelt = { ...build, nsis: { ...build.nsis, oneClik: false } };
  await expect(validateConfiguration(misspelt, new DebugLogger(false))).rejects.toThrow('configuration.nsis');
});
