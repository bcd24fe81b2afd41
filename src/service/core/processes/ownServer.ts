import { probeLocalServer } from './askLocalServer.ts';
import { mayListen } from './ports.ts';

/**
 * The status with which a server that we have started answers a path. Null until it answers, and also when somebody else
 * has taken its port while it loaded its model: that one would be sent what the user says.
 */
export async function askOwnServer(
  pid: number | undefined,
  port: number,
  path = '/',
): Promise<number | null> {
  const status = await probeLocalServer(port, path);
  return status !== null && (await mayListen(pid, port)) ? status : null;
}
