import type { ChildProcess } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { readdir, readFile, readlink } from 'node:fs/promises';
import { createServer } from 'node:net';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import { type ApplicationFolders, applicationFolders } from './applicationFolders.ts';
import { binFolders } from './helperPrograms.ts';
import { killProcessGroup, waitForClose } from './stopProcess.ts';

const GRACEFUL_STOP_TIMEOUT_MS = 5000;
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
  const sockets = await socketsOf('/proc/self');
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
      socketsOf(proc),
    ]);
    // What it started may listen in its place.
    if (children !== '' || sockets.length === 0) return true;
    const open = await Promise.all(names.map((name) => readlink(`${proc}/fd/${name}`).catch(() => '')));
    return sockets.some((socket) => socket.port === port && socket.listens && open.includes(socket.name));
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

/** Of the network that this process is in; none where the system does not tell. */
async function socketsOf(proc: string) {
  const tables = await Promise.all(
    ['tcp', 'tcp6'].map((name) => readFile(`${proc}/net/${name}`, 'utf8').catch(() => '')),
  );
  return tables
    .flatMap((table) => table.split('\n').slice(1, -1))
    .map((line) => {
      const [, local = '', , state, , , , , , inode] = line.trim().split(/\s+/);
      const port = Number.parseInt(local.slice(-4), 16);
      return { port, listens: state === LISTENING, name: `socket:[${inode}]` };
    });
}

/** The servers' lookup: the first file of these names whose metadata can be read, folder by folder. */
export const resolveBinaryPath = (
  names: string | readonly string[],
  folders: ApplicationFolders = applicationFolders(),
): string | null =>
  binFolders(folders)
    .flatMap((folder) => [names].flat().map((name) => join(folder, name)))
    .find((path) => existsSync(path)) ?? null;

/** Asks a child and its group to end and forces them after five seconds, without waiting any further. */
export async function gracefulStopProcess(
  child: ChildProcess | null | undefined,
  kill = killProcessGroup,
): Promise<void> {
  if (!child) return;
  kill(child, 'SIGTERM');
  if (!(await waitForClose(child, GRACEFUL_STOP_TIMEOUT_MS))) kill(child, 'SIGKILL');
}

/** How many processors this process may keep busy: its affinity mask and its container's share, not the machine's total. */
export const getAvailableParallelism = (): number =>
  Math.max(
    1,
    Math.min(
      availableParallelism(),
      containerShare(attempt(() => readFileSync('/sys/fs/cgroup/cpu.max', 'utf8'), '')),
    ),
  );

/** `cpu.max` holds a quota and its period in microseconds, or the word `max`. */
export function containerShare(cpuMax: string): number {
  const [quota, period] = cpuMax.trim().split(' ').map(Number);
  return quota && period ? Math.ceil(quota / period) : Number.POSITIVE_INFINITY;
}
