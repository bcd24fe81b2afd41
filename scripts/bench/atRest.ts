import { delay } from '../../src/shared/async/delay.ts';
import type { Application } from '../../tests/desktop/application.ts';
import type { Figure } from './figure.ts';
import { isBrowser, megabytesOf, withDescendants, workOf } from './processes.ts';

/** Its last work is clearing away what the start and the dictations have left. */
const SETTLING_MS = 20_000;
const QUIET_MS = 60_000;

async function loadOf(pids: readonly number[]): Promise<number> {
  const before = workOf(pids);
  await delay(QUIET_MS);
  return ((workOf(pids) - before) / QUIET_MS) * 100;
}

/** What the application costs while its pill is on the screen and nobody speaks. */
export async function atRest(application: Application): Promise<Figure[]> {
  await delay(SETTLING_MS);
  const service = application.process.pid ?? 0;
  const family = withDescendants(service);
  const [serviceLoad, wholeLoad] = await Promise.all([loadOf([service]), loadOf(family)]);
  const [ofService, ofBrowser] = [[service], family.filter(isBrowser)].map(megabytesOf);
  return [
    { name: 'Load of the service at rest, of one core', unit: '%', aim: 1, values: [serviceLoad] },
    { name: 'The same with the browser and the servers', unit: '%', aim: 1, values: [wholeLoad] },
    { name: 'Memory of the service', unit: 'MB', aim: 130, values: [ofService ?? 0] },
    { name: 'Memory of the browser', unit: 'MB', aim: 400, values: [ofBrowser ?? 0] },
  ];
}
