import { PostHog } from 'posthog-node';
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

/** Sends one batch and keeps nothing of it: a client of its own would try a failed one again with the next. */
export async function sendUsageBatch({ key, host, installId, events, isAllowed }: UsageBatch): Promise<void> {
  const client = new PostHog(key, {
    host,
    flushAt: 10_000,
    flushInterval: 0,
    disableGeoip: true,
    fetchRetryCount: 1,
    requestTimeout: 10_000,
    isServer: false,
    fetch: async (url, options) => (isAllowed() ? fetch(url, options as RequestInit) : new Response('{}')),
  });
  for (const { event, properties, timestamp } of events) {
    client.capture({
      distinctId: installId,
      event,
      properties: { ...properties, $process_person_profile: false },
      timestamp,
      disableGeoip: true,
    });
  }
  await client.flush();
}
