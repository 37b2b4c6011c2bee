import { expect, test } from 'vitest';
import { readServiceSettings } from '../core/service-settings.ts';
import { ownOrigins, showsAtOnce } from './picture-addresses.ts';

const ORIGINS = ownOrigins(readServiceSettings({}));
const APP_PAGE = 'https://app.quorvex.example/?v=1';
const SHIPPED_PAGE = 'file:///opt/quorvex/src/index.html';

test.each([
  // The data and the files of this computer.
  ['data:image/png;base64,AA==', true],
  ['blob:https://app.quorvex.example/1', true],
  ['file:///home/me/a%20b.png', true],
  ['/home/me/a.png', true],
  ['C:\\games\\a.png', true],
  ['shots/a.png', true],
  // What our own services serve.
  ['http://localhost:8765/playtest-image?path=%2Fhome%2Fme%2Fa.png', true],
  ['http://127.0.0.1:8765/playtest-image?path=C%3A%5Cgames%5Ca.png', true],
  ['https://app.quorvex.example/assets/icon.png', true],
  ['https://quorvex.example/a.png', true],
  ['https://www.quorvex.example/a.png', true],
  // Everybody else.
  ['https://x.example/?k=secret', false],
  [' HTTPS:\\\\x.example/a.png', false],
  ['ht\ntps://x.example/a.png', false],
  ['https://quorvex.example.x.example/a.png', false],
  ['https://quorvex.example@x.example/a.png', false],
  ['http://quorvex.example/a.png', false],
  ['http://localhost:8766/a.png', false],
  ['ftp://x.example/a.png', false],
  ['https://', false],
  // A share of another computer, also through the helper.
  ['//x.example/secret.png', false],
  ['\\\\x.example\\secret.png', false],
  ['%5C%5Cx.example%5Csecret.png', false],
  ['file://x.example/secret.png', false],
  ['http://localhost:8765/playtest-image?path=%5C%5Cx.example%5Csecret.png', false],
])('the picture %j shows at once: %s', (source, expected) => {
  for (const page of [APP_PAGE, SHIPPED_PAGE])
    expect(showsAtOnce(source, page, ORIGINS), page).toBe(expected);
});
