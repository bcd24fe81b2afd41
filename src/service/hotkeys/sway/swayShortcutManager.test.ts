import { once } from 'node:events';
import { createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { silentLogger as logger } from '../../../shared/logger.ts';
import { SwayShortcutManager } from './swayShortcutManager.ts';

const HEAD = 14;

function message(type: number, text: string): Buffer {
  const head = Buffer.alloc(HEAD);
  head.write('i3-ipc');
  head.writeUInt32LE(Buffer.byteLength(text), 6);
  head.writeUInt32LE(type, 10);
  return Buffer.concat([head, Buffer.from(text)]);
}

/** Stands for the compositor: does whatever it is told, and tells of the keys that the test presses. */
async function startCompositor() {
  const told: string[] = [];
  const sockets: Socket[] = [];
  const server = createServer((socket) => {
    sockets.push(socket);
    socket.on('data', (piece) => {
      for (let rest = piece; rest.length > 0; ) {
        const end = HEAD + rest.readUInt32LE(6);
        told.push(rest.toString('utf8', HEAD, end));
        socket.write(message(rest.readUInt32LE(10), '[{"success":true}]'));
        rest = rest.subarray(end);
      }
    });
  });
  const SWAYSOCK = join(tmpdir(), `${crypto.randomUUID()}.sock`);
  server.listen(SWAYSOCK);
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  const press = (command: string) =>
    sockets[0]?.write(message(0x80000005, JSON.stringify({ change: 'run', binding: { command } })));
  return { environment: { SWAYSOCK }, told, press };
}

test('binds both ends of a press, and frees the cancel key that a run has left bound', async () => {
  const { environment, told, press } = await startCompositor();
  const sway = await SwayShortcutManager.open({ platform: 'linux', environment, translate: String, logger });
  expect(told.splice(0)).toEqual([
    '["binding"]',
    'unbindsym --no-repeat Escape',
    'unbindsym --release Escape',
  ]);
  const pressed = vi.fn();
  expect(await sway.registerKeybinding('dictation', 'Control+F8', pressed, 'push')).toBe('bound');
  const commands = ['nop orvane dictation down', 'nop orvane dictation up'];
  expect(told.splice(0)).toEqual([
    `bindsym --no-repeat Ctrl+F8 ${commands[0]}`,
    `bindsym --release Ctrl+F8 ${commands[1]}`,
  ]);
  for (const command of ['exec foot', ...commands]) press(command);
  await expect
    .poll(() => pressed.mock.calls)
    .toEqual([
      [undefined, 'down'],
      [undefined, 'up'],
    ]);
  await sway.close();
  expect(told).toEqual(['unbindsym --no-repeat Ctrl+F8', 'unbindsym --release Ctrl+F8']);
});
