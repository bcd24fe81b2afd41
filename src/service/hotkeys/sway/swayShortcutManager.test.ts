import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import { SwayShortcutManager } from './swayShortcutManager.ts';

const HEAD = 14;
const WORKSPACE_EVENT = 0x80000000;
const BINDING_EVENT = 0x80000005;

let folder: string;
let server: Server;
let client: Socket;
let commands: string[];
let sway: SwayShortcutManager;

/** A binding of the user's own is for all layouts at once, and stays. */
const onEachLayout = (commands: readonly string[]) =>
  [1, 2, 3, 4].flatMap((layout) => commands.map((command) => command.replace('Group1', `Group${layout}`)));

function send(type: number, content: unknown): void {
  const payload = Buffer.from(JSON.stringify(content));
  const head = Buffer.alloc(HEAD);
  head.write('i3-ipc');
  head.writeUInt32LE(payload.length, 6);
  head.writeUInt32LE(type, 10);
  client.write(Buffer.concat([head, payload]));
}

/** Stands for the compositor, which obeys every command. */
function serve(socket: Socket): void {
  client = socket;
  let received = Buffer.alloc(0);
  socket.on('data', (piece) => {
    received = Buffer.concat([received, piece]);
    while (received.length >= HEAD) {
      const end = HEAD + received.readUInt32LE(6);
      const type = received.readUInt32LE(10);
      if (type === 0) commands.push(...received.toString('utf8', HEAD, end).split(/; (?=(?:un)?bindsym)/));
      received = received.subarray(end);
      send(type, [{ success: true }]);
    }
  });
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-sway-test-'));
  commands = [];
  const SWAYSOCK = join(folder, 'socket');
  server = createServer(serve);
  await new Promise<void>((resolve) => server.listen(SWAYSOCK, resolve));
  const needs = { platform: 'linux', translate: String, logger: silentLogger } as const;
  sway = await SwayShortcutManager.open({ ...needs, environment: { SWAYSOCK } });
  // What an earlier run may have left bound
  expect(commands.splice(0)).toEqual(onEachLayout(['unbindsym --no-repeat Group1+Escape']));
});
afterEach(async () => {
  await sway.close();
  server.close();
  rmSync(folder, { recursive: true });
});

test('hotkeys tell both ends of a press, and outlast a new reading of the configuration', async () => {
  const press = vi.fn();
  expect(await sway.registerKeybinding('dictation', 'Control+F8', press, 'push')).toBe('bound');
  const bindings = onEachLayout([
    'bindsym --no-repeat Group1+Ctrl+F8 nop orvane dictation down',
    'bindsym --release Group1+Ctrl+F8 nop orvane dictation up',
  ]);
  expect(commands).toEqual(bindings);
  send(WORKSPACE_EVENT, { change: 'focus' });
  send(WORKSPACE_EVENT, { change: 'reload' });
  await expect.poll(() => commands).toEqual([...bindings, ...bindings]);
  for (const command of ['exec foot', 'nop orvane dictation down', 'nop orvane dictation up'])
    send(BINDING_EVENT, { change: 'run', binding: { command } });
  await expect
    .poll(() => press.mock.calls)
    .toEqual([
      [undefined, 'down'],
      [undefined, 'up'],
    ]);
});

test('a key whose release got lost behind another key is let go before it is pressed again', async () => {
  const press = vi.fn();
  await sway.registerKeybinding('dictation', 'F8', press, 'push');
  for (const phase of ['down', 'down', 'up'])
    send(BINDING_EVENT, { change: 'run', binding: { command: `nop orvane dictation ${phase}` } });
  await expect.poll(() => press.mock.calls.map(([, phase]) => phase)).toEqual(['down', 'up', 'down', 'up']);
});

test('the cancel key is free again at the first press after the application broke off', async () => {
  const press = vi.fn();
  await sway.holdCancelKeys(['Escape', 'Control+Escape'], press);
  const [binding = '', , , , together] = commands;
  expect(together).toContain('bindsym --no-repeat Group1+Ctrl+Escape ');
  const [, command = ''] = /^bindsym --no-repeat Group1\+Escape '(.+)'$/.exec(binding) ?? [];
  expect(command).toBe(
    `nop orvane cancel down; exec kill -0 ${process.pid} || swaymsg -- unbindsym --no-repeat Group1+Escape`,
  );
  send(BINDING_EVENT, { change: 'run', binding: { command } });
  await expect.poll(() => press.mock.calls).toEqual([[undefined, 'down']]);
});
