import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { connect } from 'node:net';
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from '../../../tests/desktop/virtualDesktop.ts';
import { XServer } from './server.ts';

let desktop: VirtualDesktop;
beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  desktop.enter();
});
afterAll(() => desktop?.stop());

/** Lets the next programs wait for a second before it serves them. */
const STARTING = `
  const [socket, served] = process.argv.slice(1);
  const net = require('node:net');
  const server = net.createServer((client) => client.pipe(net.connect(served)).pipe(client));
  server.listen({ path: socket, backlog: 1 }, () => {
    require('node:fs').writeSync(1, 'starting');
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1000);
  });`;

it('waits for a display server that starts, however many others do', async () => {
  const socketOf = (display = '') => `/tmp/.X11-unix/X${display.slice(1)}`;
  const display = `:${10_000 + process.pid}`;
  const server = spawn(process.execPath, ['-e', STARTING, socketOf(display), socketOf(process.env.DISPLAY)]);
  onTestFinished(() => {
    server.kill();
    rmSync(socketOf(display));
  });
  await once(server.stdout, 'data');
  const others = [1, 2].map(() => connect(socketOf(display)));
  await Promise.all(others.map((other) => once(other, 'connect')));
  vi.stubEnv('DISPLAY', display);
  const connection = await XServer.connect();
  expect(await connection.exists(connection.root)).toBe(true);
  connection.stop();
  for (const other of others) other.destroy();
  vi.unstubAllEnvs();
});
