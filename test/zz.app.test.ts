import { expect, test } from 'vitest';
import { signInByBrowser, startAsNewUser } from './first-run-steps.ts';
test('x', { timeout: 200000 }, async () => {
  const run = await startAsNewUser({ pace: 1 });
  const look = async (name: string) => {
    const s = await run.page.evaluate(() => ({ sel: localStorage.getItem('quorvex_selected_model'), prov: localStorage.getItem('quorvex_model_provider'), shown: localStorage.getItem('quorvex_astra_announcement_shown'), t: document.querySelector('#composer-model-trigger')?.textContent, log: (globalThis as any).__log, modal: [...document.querySelectorAll('.modal')].filter(m=>getComputedStyle(m).display!=='none').map(m=>m.id)}));
    console.log(name, JSON.stringify(s));
    await run.page.screenshot({ path: `/work/tmp/attack1/${name}.png` });
  };
  await signInByBrowser(run); await look('1signin');
  await run.click('#btn-install-claude'); await look('2');
  await run.click('#btn-auth-provider-codex'); await look('3');
  await run.click('#btn-install-plugin-setup'); await look('4');
  await run.click('#btn-close-roblox-studio-setup'); await look('5');
  await run.click('#btn-start-chat'); await look('6');
  await new Promise(r=>setTimeout(r,4000)); await look('7');
  expect(1).toBe(1);
  await run.close();
});
