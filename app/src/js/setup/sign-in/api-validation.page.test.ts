import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SHIPPED_SERVICES } from '../../core/service-settings.ts';
import { el } from '../../ui/dom.ts';
import {
  clearApiKeyValidation,
  isApiKeyValidated,
  onValidationChange,
  resolveEdgeUrlForApiKey,
  resolveSiteUrlForApiKey,
  setupApiKeyValidation,
  validateApiKeyAtStartup,
  validateApiKeyInput,
} from './api-validation.ts';

const { prod, test: testing } = SHIPPED_SERVICES;
const request = vi.fn<typeof fetch>();

const answer = (status: number) => async () => new Response(null, { status });
const noAnswer = async () => Promise.reject(new TypeError('offline'));

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.stubGlobal('fetch', request.mockReset());
  document.body.append(
    el('input', { id: 'input-api-key' }),
    el('p', { id: 'api-key-error', class: 'hidden' }),
    el('input', { id: 'input-folder-api-key' }),
    el('p', { id: 'folder-api-key-error', class: 'hidden' }),
  );
  setupApiKeyValidation();
});

afterEach(() => {
  document.body.replaceChildren();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test.each([
  [` ${testing.keyPrefix}1`, testing.site],
  [`${prod.keyPrefix}1`, prod.site],
  ['other', 'https://dev.example'],
  ['', 'https://dev.example'],
])('the key %j goes to %s', (key, site) => {
  expect(resolveSiteUrlForApiKey(key, ' https://dev.example/ ')).toBe(site);
  expect(resolveEdgeUrlForApiKey(key, 'https://dev.example/edge')).toBe(`${site}/edge`);
});

const field = () => document.querySelector<HTMLInputElement>('#input-api-key') ?? el('input');
const NO_ANSWER = 'Could not validate key. Check your connection and try again.';

async function type(input: HTMLInputElement, key: string): Promise<void> {
  input.value = key;
  input.dispatchEvent(new Event('input'));
  await vi.advanceTimersByTimeAsync(499);
}

test.each([
  ['accepted', answer(200), false, 'input-valid', ''],
  ['refused', answer(403), false, 'input-invalid', 'Invalid Key'],
  ['met by a broken edge', answer(502), false, 'input-invalid', NO_ANSWER],
  ['not answered', noAnswer, false, 'input-invalid', NO_ANSWER],
  ['not answered, at sign-in', noAnswer, true, 'input-valid', ''],
])('a key that is %s', async (_case, reply, allowUncertain, marks, error) => {
  request.mockImplementation(reply);
  field().value = `${prod.keyPrefix}12345678`;
  validateApiKeyInput(field(), 'api-key-error', { allowUncertain });
  expect(field().className).toBe('input-validating');
  await vi.advanceTimersByTimeAsync(500);
  expect(field().className).toBe(marks);
  expect(document.getElementById('api-key-error')).toMatchObject({
    textContent: error,
    className: error ? '' : 'hidden',
  });
  expect(isApiKeyValidated()).toBe(!error);
});

test('only the field typed in last is checked, and only its last text', async () => {
  request.mockImplementation(answer(200));
  const folder = document.querySelector<HTMLInputElement>('#input-folder-api-key') ?? el('input');
  await type(field(), 'one');
  await type(folder, 'two');
  await type(folder, 'three');
  await vi.advanceTimersByTimeAsync(1);
  expect(request).toHaveBeenCalledOnce();
  expect(request.mock.calls[0]?.[1]).toMatchObject({ headers: { Authorization: 'Bearer three' } });
  expect([field().className, folder.className]).toEqual(['input-validating', 'input-valid']);
});

test('a key is not called invalid before the edge has said so', async () => {
  request.mockImplementation(answer(401));
  const check = validateApiKeyAtStartup('a');
  expect(isApiKeyValidated()).toBe(true);
  await check;
  expect(isApiKeyValidated()).toBe(false);
});

test.each([500, 0])(
  'a wrong key that is not saved, left %i ms after its last letter, counts for nothing',
  async (ms) => {
    request.mockImplementation(answer(200));
    await validateApiKeyAtStartup('in use');
    request.mockImplementation(answer(401));
    field().value = 'wrong';
    validateApiKeyInput(field(), 'api-key-error');
    await vi.advanceTimersByTimeAsync(ms);
    clearApiKeyValidation('input-api-key', 'api-key-error');
    await vi.advanceTimersByTimeAsync(500);
    expect([field().className, isApiKeyValidated()]).toEqual(['', true]);
  },
);

test('listeners hear of changes only; offline a key counts as valid', async () => {
  const heard = vi.fn();
  onValidationChange(heard);
  request.mockImplementation(answer(401));
  await validateApiKeyAtStartup('a');
  heard.mockClear();
  request.mockImplementation(noAnswer);
  expect(await validateApiKeyAtStartup('a')).toBe(true);
  await validateApiKeyAtStartup('a');
  expect(await validateApiKeyAtStartup(' ')).toBe(false);
  expect(heard.mock.calls).toEqual([[true], [false]]);
});

test('a broken edge refuses no key, and judges it once it works again', async () => {
  request.mockImplementation(answer(502));
  expect(await validateApiKeyAtStartup('a')).toBe(true);
  expect(isApiKeyValidated()).toBe(true);
  request.mockImplementation(answer(401));
  await vi.advanceTimersByTimeAsync(30_000);
  expect(isApiKeyValidated()).toBe(false);
  await vi.advanceTimersByTimeAsync(300_000);
  expect(request).toHaveBeenCalledTimes(2);
});

test('the late refusal of a key that has since been replaced blocks nothing', async () => {
  request.mockImplementationOnce(
    () => new Promise((resolve) => setTimeout(resolve, 1000, new Response(null, { status: 401 }))),
  );
  const former = validateApiKeyAtStartup('former');
  request.mockImplementation(answer(200));
  await validateApiKeyAtStartup('new');
  await vi.advanceTimersByTimeAsync(1000);
  expect([await former, isApiKeyValidated()]).toEqual([false, true]);
});
