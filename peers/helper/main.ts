/** The helper as a process of its own, as the host starts it. What it prints goes to the host's log. */
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { readServiceSettings } from '../../app/src/js/core/service-settings.ts';
import { errorMessage, parseJson } from '../shared/values.ts';
import { startHelper } from './helper.ts';
import { BREACH, readSwitchFile } from './switches.ts';

const HOST_CHECK_MS = 1000;
/** After the host's health check, and before its window asks for anything. */
const IDLE_AFTER_START_MS = 100;

async function main(): Promise<void> {
  const { PORT, QUORVEX_EDGE_URL, QUORVEX_USERDATA, QUORVEX_SERVICES, QUORVEX_HELPER_SWITCHES } = process.env;
  const switches = () => readSwitchFile(QUORVEX_HELPER_SWITCHES);
  const { exitBeforeReady, exitAfterMs } = switches();
  if (exitBeforeReady !== undefined) process.exit(exitBeforeReady);

  const end = () => {
    if (!switches().ignoreTermination) process.exit(0);
  };
  process.on('SIGTERM', end);
  // A host that was killed can't end its helper, which would then keep the port from the next one.
  const host = process.ppid;
  setInterval(() => process.ppid !== host && end(), HOST_CHECK_MS).unref();
  // A host that was killed before this process could note it shows at the first line printed: nobody reads it.
  process.stdout.on('error', end);
  if (!QUORVEX_USERDATA) throw new Error('QUORVEX_USERDATA names no folder.');

  const services = readServiceSettings(parseJson(QUORVEX_SERVICES ?? ''));
  const helper = await startHelper({
    port: Number(PORT) || services.helperPort,
    userData: QUORVEX_USERDATA,
    edgeUrl: QUORVEX_EDGE_URL ?? '',
    allowedOrigins: [services.prod.app, services.test.app],
    executable: process.argv[1],
    switches,
    onFrame(frame) {
      const { frameLog } = switches();
      if (frameLog)
        appendFileSync(join(QUORVEX_USERDATA, frameLog), `${JSON.stringify(frame)}\n`, { mode: 0o600 });
    },
    onProblem: (problem) => console.error(BREACH + problem),
  });
  console.log(`Listening on port ${helper.port}`);
  if (exitAfterMs !== undefined) setTimeout(() => process.exit(0), exitAfterMs);
  // Node loads its HTTP client at the first use, which would hold up the page's first chat for 50 ms.
  const warmUp = () => fetch(`http://127.0.0.1:${helper.port}/health`).then((answer) => answer.text());
  // Should it fail, only that time is lost.
  setTimeout(() => warmUp().catch(() => {}), IDLE_AFTER_START_MS);
}

main().catch((error) => {
  console.error(errorMessage(error));
  process.exit(1);
});
