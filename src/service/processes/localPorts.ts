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
