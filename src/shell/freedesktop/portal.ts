import { randomUUID } from 'node:crypto';
import type { Variant } from '@jellybrick/dbus-next';
import { deferred } from '../../shared/async/deferred.ts';
import { APPLICATION_ID } from '../../shared/brand.ts';
import type { SessionBus } from './sessionBus.ts';

/** Where a desktop does for programs what it wants to ask its user about. */
export const PORTAL = 'org.freedesktop.portal.Desktop';
export const PORTAL_PATH = '/org/freedesktop/portal/desktop';

export type PortalOptions = Record<string, Variant>;

interface PortalRequest {
  interface: string;
  member: string;
  signature: string;
  /** Without the options, which every request takes last. */
  body: unknown[];
  options?: PortalOptions;
  /** Users may take their time, so a request waits until this ends it. */
  signal?: AbortSignal;
}

interface PortalAnswer {
  /** False: the user or the desktop refused. */
  granted: boolean;
  /** It was the user, not a failure of the desktop. */
  isCancelled: boolean;
  results: PortalOptions;
}

const [GRANTED, CANCELLED] = [0, 1];

/** No other program can guess it. */
export const portalToken = (): string => `orvane_${randomUUID().replaceAll('-', '_')}`;

/**
 * Tells whose questions the ones on this connection are: to be called before the first of them. A desktop that knows no
 * such call, or no entry of that name among its applications, goes on without.
 */
export async function introduceApplication(bus: SessionBus): Promise<void> {
  const registry = 'org.freedesktop.host.portal.Registry';
  const call = { destination: PORTAL, path: PORTAL_PATH, interface: registry, member: 'Register' };
  await bus.call({ ...call, signature: 'sa{sv}', body: [APPLICATION_ID, {}] }).catch(() => undefined);
}

/** The answer comes as a signal from an object whose path follows from our name and a token of our choice. */
export async function askPortal(bus: SessionBus, request: PortalRequest): Promise<PortalAnswer> {
  const { interface: interfaceName, member, signature, body, options, signal } = request;
  const token = portalToken();
  const path = `${PORTAL_PATH}/request/${bus.name.slice(1).replaceAll('.', '_')}/${token}`;
  const answer = deferred<PortalAnswer>();
  const stop = await bus.listen(
    'org.freedesktop.portal.Request',
    'Response',
    ({ body: [code, results] }) =>
      answer.resolve({
        granted: code === GRANTED,
        isCancelled: code === CANCELLED,
        results: results as PortalOptions,
      }),
    { sender: PORTAL, path },
  );
  const end = () => answer.reject(signal?.reason);
  signal?.addEventListener('abort', end, { once: true });
  try {
    signal?.throwIfAborted();
    const call = { destination: PORTAL, path: PORTAL_PATH, interface: interfaceName, member, signature };
    const withOptions = [...body, { ...options, handle_token: bus.variant('s', token) }];
    // What it answers does not matter, and some desktops answer only after the user has
    bus.call({ ...call, body: withOptions }, null).catch(answer.reject);
    return await answer.promise;
  } finally {
    signal?.removeEventListener('abort', end);
    stop();
  }
}
