import { once } from 'node:events';
import { readFileSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { Message, sessionBus } from '@jellybrick/dbus-next';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from '../../../../tests/desktop/virtualDesktop.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { findKwinWindow } from './kwinWindow.ts';

let desktop: VirtualDesktop;
beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  desktop.enter();
});
afterAll(() => desktop.stop());

it.each([
  [
    '6',
    '/Scripting/Script3',
    { activeWindow: { internalId: '{a}', pid: 42, resourceClass: 'Org.KDE.kate' } },
  ],
  ['5', '/3', { activeClient: { internalId: '{a}', pid: 42, resourceClass: 'Org.KDE.kate' } }],
])(
  'has Plasma %s tell the window in front, by a script that nobody else can change',
  async (_, place, workspace) => {
    const bus = sessionBus();
    await once(bus, 'connect');
    const seen: unknown[] = [];
    let script = '';
    bus.addMethodHandler((message) => {
      const { member, body, path } = message;
      if (member === 'run' && path !== place) return false;
      if (member === 'loadScript') {
        seen.push(statSync(dirname(String(body[0]))).mode & 0o777);
        script = readFileSync(String(body[0]), 'utf8');
      } else seen.push(member);
      bus.send(
        Message.newMethodReturn(
          message,
          member === 'loadScript' ? 'i' : '',
          member === 'loadScript' ? [3] : [],
        ),
      );
      const callDBus = (destination: string, object: string, called: string, method: string, text: string) =>
        bus.send(
          new Message({
            destination,
            path: object,
            interface: called,
            member: method,
            signature: 's',
            body: [text],
          }),
        );
      if (member === 'run') new Function('workspace', 'callDBus', script)(workspace, callDBus);
      return true;
    });
    await bus.requestName('org.kde.KWin', 0);
    const found = await findKwinWindow(silentLogger);
    bus.disconnect();
    expect(found).toEqual({ id: '{a}', windowClass: 'org.kde.kate', pid: 42 });
    expect(seen).toEqual([0o700, 'run', 'unloadScript']);
  },
);
