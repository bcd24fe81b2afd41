/*
 * Posts a batch of usage events as one JSON request and repeats it once after a pause if the first
 * try fails. A second failure reaches the caller.
 */
import { randomUUID } from 'node:crypto';
import { delay } from '../../../shared/async/delay.ts';
import type { EventProperties } from './telemetryEvents.ts';

export interface UsageEvent {
  event: string;
  properties: EventProperties;
  timestamp: Date;
}

interface UsageBatch {
  key: string;
  host: string;
  installId: string;
  events: readonly UsageEvent[];
  /** Asked at each request, also when one is repeated. */
  isAllowed(): boolean;
}

const REQUEST_TIMEOUT_MS = 10_000;
const RETRY_AFTER_MS = 3000;

/** Sends one batch, if need be twice, and keeps nothing of it. */
export async function sendUsageBatch({ key, host, installId, events, isAllowed }: UsageBatch): Promise<void> {
  // Built once, outside send, so a repeated request carries the same uuids and a receiver can tell
  // it from new events.
  const batch = events.map(({ event, properties, timestamp }) => ({
    distinct_id: installId,
    event,
    properties: { ...properties, $process_person_profile: false, $geoip_disable: true },
    timestamp,
    uuid: randomUUID(),
  }));
  const body = JSON.stringify({ api_key: key, batch, sent_at: new Date() });
  const headers = { 'content-type': 'application/json' };
  const send = async () => {
    // A withdrawn permission ends quietly and counts as no failure, so it causes no retry.
    if (!isAllowed()) return;
    // Each try gets its own limit; with the pause, a batch can take about 23 seconds.
    const signal = AbortSignal.timeout(REQUEST_TIMEOUT_MS);
    const response = await fetch(`${host}/batch/`, { method: 'POST', headers, body, signal });
    await response.body?.cancel();
    if (!response.ok) throw new Error(`The relay answered ${response.status}`);
  };
  await send().catch(async () => {
    await delay(RETRY_AFTER_MS);
    await send();
  });
}
