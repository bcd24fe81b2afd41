import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';

/**
 * One instance for each folder of user data. Answers how to release the lock, or null when another instance runs;
 * that one has then been handed `argv`.
 */
export async function singleInstance(
  userData: string,
  argv: string[],
  onSecondLaunch: (argv: string[]) => void,
): Promise<{ stop(): void } | null> {
  const path = join(userData, 'instance.sock');
  if (await handOver(path, argv)) return null;
  rmSync(path, { force: true }); // left by a crash
  const server = createServer((connection) => {
    let text = '';
    connection.setEncoding('utf8');
    connection.on('error', () => undefined);
    connection.on('data', (part: string) => {
      text += part;
    });
    connection.on('end', () => onSecondLaunch(JSON.parse(text) as string[]));
  });
  server.listen(path);
  await once(server, 'listening');
  server.unref();
  return { stop: () => server.close() };
}

async function handOver(path: string, argv: string[]): Promise<boolean> {
  const connection = connect(path);
  try {
    await once(connection, 'connect');
    connection.end(JSON.stringify(argv));
    await once(connection, 'close');
    return true;
  } catch {
    return false;
  }
}
