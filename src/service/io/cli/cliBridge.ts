/*
 * Runs a local HTTP server for command-line programs and hands each request to `handleRequest`
 * with the run's token and the route handlers. Starting takes the first free port of a range and
 * then writes port and token to a file in the home folder. Stopping removes that file if it is
 * still this run's, then closes the server.
 */
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import {
  BRIDGE_FILE_PATH,
  BRIDGE_FILE_VERSION,
  BRIDGE_HOST,
  type BridgeFile,
} from '../../../shared/cli/cliProtocol.ts';
import { detailsOf } from '../../../shared/codedError.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { replaceFile } from '../../core/files/replaceFile.ts';
import { isPortAvailable } from '../../core/processes/ports.ts';
import { handleRequest } from './requestGate.ts';
import type { RouteHandlers } from './routeRequest.ts';

/** The language-model server's ports begin above them. */
const PORTS = [8200, 8219] as const;
const SCOPE = 'cli-bridge';

interface CliBridgeNeeds {
  handlers: RouteHandlers;
  logger: Logger;
  home?: string;
  ports?: readonly [first: number, last: number];
}

/** A port can be taken between the look at it and the listening. */
async function listenOnFreePort(server: Server, [first, last]: readonly [number, number]): Promise<number> {
  for (let port = first; port <= last; port++) {
    if (!(await isPortAvailable(port))) continue;
    try {
      // `once` rejects if the server emits an error first, so a failed listen ends up in the catch
      // below.
      await once(server.listen(port, BRIDGE_HOST), 'listening');
      return port;
    } catch (failure) {
      // Only a port in use is a reason to try the next one.
      if (detailsOf(failure).code !== 'EADDRINUSE') throw failure;
    }
  }
  throw new Error(`No available ports in range ${first}-${last}`);
}

/** Lets programs of the same user work with the application. They find its port and this run's token in a file. */
export async function startCliBridge({ handlers, logger, home = homedir(), ports = PORTS }: CliBridgeNeeds) {
  const path = join(home, ...BRIDGE_FILE_PATH);
  const token = randomBytes(32).toString('hex');
  const server = createServer(
    (request, response) => void handleRequest(request, response, { token, handlers, logger }),
  );
  // `close` alone would leave open requests running; the second call cuts them.
  const close = () => server.close().closeAllConnections();
  const port = await listenOnFreePort(server, ports);
  // Kept as the exact string, for `stop` to compare with the file.
  const published = JSON.stringify({ version: BRIDGE_FILE_VERSION, port, token } satisfies BridgeFile);
  try {
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    await replaceFile(path, published, { mode: 0o600 });
  } catch (failure) {
    // Without the file nobody can learn the token, so the port is given back.
    close();
    throw failure;
  }
  logger.info('CLI bridge started', { port }, SCOPE);

  return {
    async stop(): Promise<void> {
      // Another build of the application may have published itself since.
      if ((await readFile(path, 'utf8').catch(() => '')) === published) {
        // A failed removal is only logged, so that the server is closed all the same.
        await rm(path).catch((failure) =>
          logger.debug('CLI bridge file removal failed', { error: messageOf(failure) }, SCOPE),
        );
      }
      close();
      logger.info('CLI bridge stopped', undefined, SCOPE);
    },
  };
}
