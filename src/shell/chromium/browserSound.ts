import { attempt } from '../../shared/attempt.ts';
import type { PageSound } from '../index.ts';
import type { Session } from './debuggingPipe.ts';

/** The browser records and plays in a process of its own, and starts another one when that has ended. */
export function browserSound(browser: Session): PageSound {
  const processId = async () => {
    const answer = await browser.send('SystemInfo.getProcessInfo').catch(() => null);
    return answer?.processInfo.find(({ type }) => type === 'audio.mojom.AudioService')?.id ?? null;
  };
  return {
    processId,
    async reconnect() {
      const id = await processId();
      if (id) attempt(() => process.kill(id, 'SIGKILL'), false);
    },
  };
}
