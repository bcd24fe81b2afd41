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

/** The lowest free port of a range, both ends included. It is not reserved. */
export async function findAvailablePort(first: number, last: number): Promise<number> {
  for (let port = first; port <= last; port++) {
    if (await isPortAvailable(port)) return port;
  }
  throw new Error(`No available ports in range ${first}-${last}`);
}

/**
 * False when the system tells that another process than this one listens on the port: somebody can take it between the
 * look at it and the moment when a server has loaded its model and wants it. Only Linux tells.
 */
export async function mayListen(pid: number | undefined, port: number): Promise<boolean> {
  const proc = `/proc/${pid}`;
  try {
    const [names, children, ...tables] = await Promise.all([
      readdir(`${proc}/fd`),
      readFile(`${proc}/task/${pid}/children`, 'utf8'),
      readFile(`${proc}/net/tcp`, 'utf8'),
      readFile(`${proc}/net/tcp6`, 'utf8').catch(() => ''),
    ]);
    // What it started may listen in its place.
    if (children !== '') return true;
    const open = await Promise.all(names.map((name) => readlink(`${proc}/fd/${name}`).catch(() => '')));
    return listeningSockets(tables.join(''), port).some((socket) => open.includes(socket));
  } catch {
    return true;
  }
}

const LISTENING = '0A';

function listeningSockets(table: string, port: number): string[] {
  const address = `:${port.toString(16).toUpperCase().padStart(4, '0')}`;
  return table.split('\n').flatMap((line) => {
    const [, local = '', , state, , , , , , inode] = line.trim().split(/\s+/);
    return state === LISTENING && local.endsWith(address) ? [`socket:[${inode}]`] : [];
  });
}
