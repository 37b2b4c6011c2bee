import { expect, test } from 'vitest';
import { type LaunchSource, readLaunch, userDataFolder } from './config.ts';

const installed: LaunchSource = { argv: ['quorvex'], env: {}, isPackaged: true, isPackagedBuild: true };
const checkout: LaunchSource = { ...installed, isPackaged: false, isPackagedBuild: false };

test.each([
  [[], undefined, false],
  [['--test'], 'prod', true],
  [[], ' test\n', true],
  [[], 'TEST', false],
  [[], 'testing', false],
  [['--tests'], undefined, false],
])('arguments %j with QUORVEX_ENV %j: test deployment %s', (args, QUORVEX_ENV, isTest) => {
  const { config } = readLaunch({ ...installed, argv: ['quorvex', ...args], env: { QUORVEX_ENV } });
  expect(config.isTest).toBe(isTest);
  expect(config.siteUrl).toBe(isTest ? 'https://test.quorvex.example' : 'https://quorvex.example');
  expect(config.edgeUrl).toBe(`${config.siteUrl}/edge`);
});

test('only a checkout takes its addresses from the environment', () => {
  const env = { QUORVEX_SERVICES: '{"helperPort":4100,"prod":{"site":"http://localhost:4200"}}' };
  const own = readLaunch({ ...checkout, env });
  expect(own.services.helperPort).toBe(4100);
  expect(own.config.releasesUrl).toBe('http://localhost:4200/releases');
  expect(own.config.appUrl).toBe('https://app.quorvex.example');

  const shipped = readLaunch({ ...installed, env: { ...env, QUORVEX_DEV: '1' } });
  expect(shipped.isDevLaunch).toBe(true);
  expect(shipped.services.helperPort).toBe(8765);
});

test('a run from a checkout keeps away from the files of an installed application', () => {
  expect(userDataFolder(installed, '/home/a/.config')).toBe('/home/a/.config/quorvex');
  expect(userDataFolder(checkout, '/home/a/.config')).toBe('/home/a/.config/quorvex-dev');
  const env = { QUORVEX_DEV_USERDATA: '/tmp/run-1' };
  expect(userDataFolder({ ...checkout, env }, '/home/a/.config')).toBe('/tmp/run-1');
  expect(userDataFolder({ ...installed, env }, '/home/a/.config')).toBe('/home/a/.config/quorvex');
});
