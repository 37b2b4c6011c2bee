/*
 * Checks how the page settles on the primary or the fallback origin of its site, with a fake fetch
 * that answers by origin. The cases cover a fresh choice, the recall of an earlier one from
 * storage, and a site that is left alone.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { services } from './service-settings.ts';

const { site, siteFallback } = services.prod;
const healthy = { service: 'quorvex', environment: 'prod' };

let origins: typeof import('./connection-origins.ts');

beforeEach(async () => {
  // The chosen origins live in module state, so the module is imported anew for each test;
  // otherwise one case's choice would show up in the next.
  vi.resetModules();
  origins = await import('./connection-origins.ts');
});

/** Answers by origin; an origin without an answer can't be reached. */
function siteWith(answers: Record<string, unknown>) {
  return vi.fn<typeof fetch>(async (address) => {
    const answer = answers[new URL(String(address)).origin];
    if (answer === undefined) throw new TypeError('unreachable');
    // A ready Response passes through, which lets a case set a status or a body that isn't JSON.
    return answer instanceof Response ? answer : Response.json(answer);
  });
}

// Each row gives the name, the answers, the origin chosen and the number of requests. Origins are
// asked in turn, so a healthy primary ends the search after 1.
test.each([
  ['a healthy primary is not compared', { [site]: healthy, [siteFallback]: healthy }, site, 1],
  ['another service', { [site]: { service: 'portal' }, [siteFallback]: healthy }, siteFallback, 2],
  [
    'another deployment',
    { [site]: { ...healthy, environment: 'test' }, [siteFallback]: healthy },
    siteFallback,
    2,
  ],
  [
    'a failing site',
    { [site]: Response.json(healthy, { status: 503 }), [siteFallback]: healthy },
    siteFallback,
    2,
  ],
  [
    'a page in place of an answer',
    { [site]: new Response('<html>'), [siteFallback]: healthy },
    siteFallback,
    2,
  ],
  ['nothing reachable', {}, site, 2],
])('%s', async (_name, answers, chosen, requests) => {
  const request = siteWith(answers);
  // The trailing slash must be stripped before the comparison, or this would pass for a
  // developer's site and nothing would be asked.
  const config = { isTest: false, siteUrl: `${site}/`, appUrl: 'https://app' };
  expect(await origins.selectConnectionConfig(config, request)).toEqual({
    isTest: false,
    siteUrl: chosen,
    appUrl: 'https://app',
    edgeUrl: `${chosen}/edge`,
    releasesUrl: `${chosen}/releases`,
  });
  expect(request).toHaveBeenCalledTimes(requests);
  expect(request).toHaveBeenCalledWith(
    `${site}/api/connection-health`,
    expect.objectContaining({ credentials: 'omit', cache: 'no-store', redirect: 'error' }),
  );
  expect([origins.serviceOrigin('prod'), origins.serviceOrigin('')]).toEqual([chosen, chosen]);
  expect(origins.serviceOrigin('test')).toBe(services.test.site);
});

test('until the site has been asked, the origin that answered last is used', async () => {
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const config = { isTest: false, siteUrl: site };
  await origins.selectConnectionConfig(config, siteWith({ [siteFallback]: healthy }));

  // Acts as a page reload: module state is lost, while the stubbed storage keeps the fallback
  // origin.
  vi.resetModules();
  origins = await import('./connection-origins.ts');
  const recalled = origins.recallConnectionConfig(config);
  expect([recalled.siteUrl, origins.serviceOrigin('prod')]).toEqual([siteFallback, siteFallback]);
  // The recalled fallback is still a known origin, so both are asked again; when neither answers,
  // the primary wins over the remembered one.
  expect((await origins.selectConnectionConfig(recalled, siteWith({}))).siteUrl).toBe(site);
  expect(origins.recallConnectionConfig({ isTest: true, siteUrl: services.test.site }).siteUrl).toBe(
    services.test.site,
  );
});

test("a developer's own site stays as configured", async () => {
  const request = siteWith({});
  const config = { isTest: false, siteUrl: 'http://localhost:3000' };
  // Identity, not equality: the very same object comes back, without derived addresses.
  expect(await origins.selectConnectionConfig(config, request)).toBe(config);
  expect(request).not.toHaveBeenCalled();
});
