import { existsSync } from 'node:fs';
import { readdir, readFile, readlink } from 'node:fs/promises';
import { createServer } from 'node:net';

const PROBED_ADDRESSES = ['0.0.0.0', '::', '127.0.0.1'];
/** The machine has no such address, so nobody can hold the port on it. */
const NO_SUCH_ADDRESS = new Set(['EADDRNOTAVAIL', 'EAFNOSUPPORT']);

function canListen(port: number, host: string): Promise<boolean> {
  return new Promise((resolve) => {
    const probe = createServer();
    probe.once('error', (error: NodeJS.ErrnoException) => resolve(NO_SUCH_ADDRESS.has(error.code ?? '')));
    probe.listen({ port, host, exclusive: true }, () => probe.close(() => resolve(true)));
  });
}

/** A server may listen on one address only, so each is tried on its own. */
export async function isPortAvailable(port: number): Promise<boolean> {
  for (const host of PROBED_ADDRESSES) {
    if (!(await canListen(port, host))) return false;
  }
  return true;
}

/**
 * The lowest free port of a range, both ends included. It is not reserved. One whose closed connections still linger
 * comes last: we could listen on it, but for a minute whisper-server cannot.
 */
export async function findAvailablePort(first: number, last: number): Promise<number> {
  const sockets = await openSockets();
  const lingers = (port: number) => Number(sockets.some((socket) => socket.port === port));
  const ports = Array.from({ length: last - first + 1 }, (_, index) => first + index);
  for (const port of ports.sort((one, other) => lingers(one) - lingers(other))) {
    if (await isPortAvailable(port)) return port;
  }
  throw new Error(`No available ports in range ${first}-${last}`);
}

/**
 * False when the system tells that another process than this one listens on the port: somebody can take it between the
 * look at it and the moment when a server has loaded its model and wants it. Only Linux tells.
 */
export async function mayListen(pid: number | undefined, port: number): Promise<boolean> {
  return (await mayHold(pid, port)) && !(await hasEnded(pid));
}

async function mayHold(pid: number | undefined, port: number): Promise<boolean> {
  const proc = `/proc/${pid}`;
  try {
    const [names, children, sockets] = await Promise.all([
      readdir(`${proc}/fd`),
      readFile(`${proc}/task/${pid}/children`, 'utf8'),
      // Its own table goes before it has ended
      openSockets(),
    ]);
    if (sockets.length === 0) return true;
    const open = await Promise.all(names.map((name) => readlink(`${proc}/fd/${name}`).catch(() => '')));
    if (sockets.some((socket) => socket.port === port && socket.listens && open.includes(socket.name)))
      return true;
    // What it started may listen in its place
    const started = children.split(' ').filter(Boolean).map(Number);
    return (await Promise.all(started.map((child) => mayListen(child, port)))).includes(true);
  } catch {
    return true;
  }
}

/** What the system tells of a process that has just ended looks as if it told nothing. */
async function hasEnded(pid: number | undefined): Promise<boolean> {
  const stat = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => null);
  return stat === null ? existsSync('/proc/self/stat') : /\) [ZX] /.test(stat);
}

const LISTENING = '0A';

/** Of all programs; none where the system does not tell. */
async function openSockets() {
  const tables = await Promise.all(
    ['tcp', 'tcp6'].map((name) => readFile(`/proc/self/net/${name}`, 'utf8').catch(() => '')),
  );
  return tables
    .flatMap((table) => table.split('\n').slice(1, -1))
    .map((line) => {
      const [, local = '', , state, , , , , , inode] = line.trim().split(/\s+/);
      const port = Number.parseInt(local.slice(-4), 16);
      return { port, listens: state === LISTENING, name: `socket:[${inode}]` };
    });
}
