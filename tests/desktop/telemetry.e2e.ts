/*
 * Starts one application on a virtual desktop, with usage statistics allowed beforehand in its
 * stored settings, and has it report to a relay of the test's own. The test kills the
 * application's page, waits for the crash report to arrive, then quits and looks at what the relay
 * has collected. Desktop and relay are shared through two variables that the setup fills.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startTelemetryRelay, type TelemetryRelay } from '../servers/telemetryRelay.ts';
import { startApplication } from './application.ts';
import { prepareHome } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const installId = '0f8fad5b-d9cb-469f-a165-70867728950e';
let desktop: VirtualDesktop;
let relay: TelemetryRelay;

beforeAll(async () => {
  [desktop, relay] = await Promise.all([startVirtualDesktop(), startTelemetryRelay()]);
  await prepareHome(desktop);
  const userData = join(desktop.env.XDG_CONFIG_HOME ?? '', 'Orvane');
  mkdirSync(userData, { recursive: true });
  writeFileSync(join(userData, 'telemetry.json'), JSON.stringify({ usageStatistics: true, installId }));
});
afterAll(async () => {
  await desktop.stop();
  await relay.stop();
});

/** As the system does when memory runs out. */
async function killPages(): Promise<void> {
  // Matching the home of this desktop in the command line spares the pages of other programs on
  // the machine.
  const pages = await desktop.run('pgrep', ['-f', `type=renderer.*${desktop.home}/`]);
  for (const page of pages.trim().split('\n')) process.kill(Number(page), 'SIGKILL');
}

it('sends what the user allows to the relay of its build, the last of it while it ends', async () => {
  // With the pill's page alone: the control panel's would make a second report
  const application = startApplication(desktop, ['--hidden'], relay.env);
  await application.waitFor('Orvane has started');
  await killPages();
  await relay.received(1);
  expect(relay.crashReports).toMatchObject([
    { message: "'Page' process exited with 'killed'", environment: 'production' },
  ]);
  expect(await application.quit()).toBe(0);
  expect(relay.usageEvents).toMatchObject([{ event: 'app_opened', distinct_id: installId }]);
  // A path in a report would give the user's home away, so none of the bodies may contain it.
  expect(relay.bodies.join()).not.toContain(desktop.home);
});
