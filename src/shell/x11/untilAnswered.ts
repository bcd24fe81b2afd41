import { answerWithin } from '../../shared/async/answerWithin.ts';
import { deferred } from '../../shared/async/deferred.ts';
import { eventMask, type XServer } from './server.ts';

const LATEST_TIME = 0xffffffff;

/**
 * Settles when the program of this window has got through the keys pressed before, or after the time. Window managers
 * learn in the same way which programs hang. One that cannot be asked counts as quick.
 */
export async function untilAnswered(server: XServer, window: number, limitMs: number): Promise<void> {
  const { atoms, x } = server;
  const { WM_PROTOCOLS, _NET_WM_PING } = atoms;
  if (!(await server.numbers(window, 'WM_PROTOCOLS')).includes(_NET_WM_PING)) return;
  const answered = deferred<void>();
  const question = [_NET_WM_PING, Date.now() % LATEST_TIME, window];
  server.watchRoot(eventMask.SubstructureNotify);
  const stop = server.listen('ClientMessage', ({ message_type, data }) => {
    if (message_type === WM_PROTOCOLS && question.every((part, index) => part === data[index]))
      answered.resolve();
  });
  const toItsProgram = 0;
  x.SendClientMessage(window, window, WM_PROTOCOLS, 32, question, toItsProgram);
  await answerWithin(answered.promise, limitMs, undefined);
  stop();
}
