import { once } from 'node:events';
import { closeSync, openSync, rmSync, statSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { text } from 'node:stream/consumers';
import { attempt } from '../shared/attempt.ts';

const SOCKET = 'instance.sock';

/**
 * One instance for each folder of user data. Answers how to release the lock, or null when another instance runs;
 * that one has then been handed `argv`.
 */
export async function singleInstance(
  userData: string,
  argv: string[],
  onSecondLaunch: (argv: string[]) => void,
): Promise<{ stop(): void } | null> {
  // a socket's path may have 107 characters, and home folders are longer than that here and there
  const folder = openSync(userData, 'r');
  const path = `/proc/self/fd/${folder}/${SOCKET}`;
  const server = createServer({ allowHalfOpen: true }, async (connection) => {
    const again = await readArguments(connection);
    if (again) onSecondLaunch(again);
  });
  while (!(await listens(server, path))) {
    const found = madeAt(path);
    if (await handOver(path, argv)) {
      closeSync(folder);
      return null;
    }
    // Left by a crash, unless another start has taken its place meanwhile
    if (madeAt(path) === found) rmSync(path, { force: true });
  }
  server.unref();
  return { stop: () => server.close(() => closeSync(folder)) };
}

const madeAt = (path: string) => attempt(() => statSync(path, { bigint: true }).ctimeNs, null);

/** False when the socket exists already. */
async function listens(server: Server, path: string): Promise<boolean> {
  server.listen(path);
  try {
    await once(server, 'listening');
    return true;
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code === 'EADDRINUSE') return false;
    throw failure;
  }
}

async function handOver(path: string, argv: string[]): Promise<boolean> {
  const connection = connect(path);
  try {
    await once(connection, 'connect');
    connection.end(JSON.stringify(argv));
    await once(connection.resume(), 'close');
    return true;
  } catch {
    return false;
  }
}

/** Null for whatever else connects. */
async function readArguments(connection: Socket): Promise<string[] | null> {
  try {
    const values: unknown = JSON.parse(await text(connection));
    return Array.isArray(values) && values.every((value) => typeof value === 'string') ? values : null;
  } catch {
    return null;
  } finally {
    connection.end();
  }
}
