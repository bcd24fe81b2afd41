import { vi } from 'vitest';
import type { VirtualDesktop } from './virtualDesktop.ts';

const WHO_KEEPS_SECRETS = [
  '--session',
  '--print-reply',
  '--dest=org.freedesktop.DBus',
  '/',
  'org.freedesktop.DBus.GetConnectionUnixProcessID',
  'string:org.freedesktop.secrets',
];

/** Settles with the keyring's process id once it stands on the bus, which is a moment after its start has ended. */
export async function unlockKeyring(desktop: VirtualDesktop): Promise<number> {
  await desktop.run('sh', [
    '-c',
    "printf 'password\\n' | gnome-keyring-daemon --unlock --components=secrets",
  ]);
  const answer = await vi.waitFor(() => desktop.run('dbus-send', WHO_KEEPS_SECRETS), { timeout: 10_000 });
  return Number(/uint32 (\d+)/.exec(answer)?.[1]);
}
