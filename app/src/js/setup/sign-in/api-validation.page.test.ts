/*
 * Runs key routing, field marks and startup checks against a stubbed fetch and a fake clock.
 * Before each test the fields are built anew and given their listeners, so a test either types
 * into them or calls the checks directly, then moves the clock. The refused keys, the one listener
 * and the timer handles belong to the module and outlive a test. A new test therefore needs keys
 * that no other test gets refused.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SHIPPED_SERVICES } from '../../core/service-settings.ts';
import { el } from '../../ui/dom.ts';
import {
  isKeyRefused,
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

// The project key field is left out on purpose of nothing here: setup skips a field that it
// doesn't find.
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.stubGlobal('fetch', request.mockReset());
  document.body.append(
    el('input', { id: 'input-api-key' }),
    el('p', { id: 'api-key-error', class: 'hidden' }),
    el('input', { id: 'input-folder-api-key' }),
    el('p', { id: 'folder-api-key-error', class: 'hidden' }),
    el('p', { id: 'chat-announcements' }),
  );
  // Comes after the fields are in the document, because the listeners go on the elements found at
  // this moment.
  setupApiKeyValidation();
});

// Timers still pending vanish with the fake clock, so no check from one test fires in the next.
afterEach(() => {
  document.body.replaceChildren();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

// The first row has a leading space and fails if the production prefix is tried first. The last
// two name no deployment, so the fallback decides, trimmed and without its closing slash.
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

/**
 * Stops one millisecond short of the 500 ms typing pause, so the check is still waiting when the
 * next text comes.
 */
async function type(input: HTMLInputElement, key: string): Promise<void> {
  input.value = key;
  input.dispatchEvent(new Event('input'));
  await vi.advanceTimersByTimeAsync(499);
}

// The last two rows get the same silence from the edge. With allowUncertain the well-formed key
// passes, but nothing is spoken, as nobody has confirmed it.
test.each([
  ['accepted', answer(200), false, 'input-valid', '', 'Valid Key'],
  ['refused', answer(403), false, 'input-invalid', 'Invalid Key', ''],
  ['met by a broken edge', answer(502), false, 'input-invalid', NO_ANSWER, ''],
  ['not answered', noAnswer, false, 'input-invalid', NO_ANSWER, ''],
  ['not answered, at sign-in', noAnswer, true, 'input-valid', '', ''],
])('a key that is %s', async (_case, reply, allowUncertain, marks, error, spoken) => {
  request.mockImplementation(reply);
  // Eight digits make the key long enough to be well-formed, and the case name without its spaces
  // and signs gives each row a key of its own.
  field().value = `${prod.keyPrefix}12345678${_case.replace(/\W/g, '')}`;
  validateApiKeyInput(field(), 'api-key-error', { allowUncertain });
  expect(field().className).toBe('input-validating');
  await vi.advanceTimersByTimeAsync(500);
  expect(field().className).toBe(marks);
  expect(document.getElementById('api-key-error')).toMatchObject({
    textContent: error,
    className: error ? '' : 'hidden',
  });
  expect([field().ariaInvalid, document.getElementById('chat-announcements')?.textContent]).toEqual([
    error ? 'true' : null,
    spoken,
  ]);
  // A 502 marks the field invalid too, yet the key isn't remembered as refused.
  expect(isKeyRefused(field().value)).toBe(error === 'Invalid Key');
});

test('only the field typed in last is checked, and only its last text', async () => {
  request.mockImplementation(answer(200));
  const folder = document.querySelector<HTMLInputElement>('#input-folder-api-key') ?? el('input');
  await type(field(), 'one');
  await type(folder, 'two');
  await type(folder, 'three');
  // The texts come at 0, 499 and 998 ms, each restarting the shared timer, so the one check runs
  // at 1498 ms.
  await vi.advanceTimersByTimeAsync(1);
  expect(request).toHaveBeenCalledOnce();
  expect(request.mock.calls[0]?.[1]).toMatchObject({ headers: { Authorization: 'Bearer three' } });
  expect([field().className, folder.className]).toEqual(['input-validating', 'input-valid']);
});

test('a key that the edge refuses says nothing about another', async () => {
  request.mockImplementation(answer(401));
  const check = validateApiKeyAtStartup('refused');
  // Before the answer is in, the key still counts as valid.
  expect(isKeyRefused('refused')).toBe(false);
  await check;
  request.mockImplementation(answer(200));
  await validateApiKeyAtStartup('accepted');
  expect([isKeyRefused('refused'), isKeyRefused('accepted')]).toEqual([true, false]);
});

test('listeners hear of changes only; offline a key counts as valid', async () => {
  const heard = vi.fn();
  onValidationChange(heard);
  request.mockImplementation(answer(401));
  await validateApiKeyAtStartup('a');
  await validateApiKeyAtStartup('a');
  request.mockImplementation(noAnswer);
  expect(await validateApiKeyAtStartup('a')).toBe(true);
  expect(await validateApiKeyAtStartup(' ')).toBe(false);
  request.mockImplementation(answer(200));
  await validateApiKeyAtStartup('a');
  // The second 401 changes nothing, silence leaves the refusal in place, and the blank key returns
  // before any request. That leaves the first 401 and the final 200 to be heard.
  expect(heard.mock.calls).toEqual([[false], [true]]);
});

test.each([404, 429, 502])('an edge that answers %i refuses no key, and judges it later', async (status) => {
  const key = `unjudged ${status}`;
  request.mockImplementation(answer(status));
  expect(await validateApiKeyAtStartup(key)).toBe(true);
  expect(isKeyRefused(key)).toBe(false);
  request.mockImplementation(answer(401));
  await vi.advanceTimersByTimeAsync(30_000);
  expect(isKeyRefused(key)).toBe(true);
  // A clear refusal sets no new timer: one request at the start and one after 30 seconds are all.
  await vi.advanceTimersByTimeAsync(300_000);
  expect(request).toHaveBeenCalledTimes(2);
});
