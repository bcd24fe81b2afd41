import { approvalChannel, parkedFilesGlobal } from '../../shared/bridge/port.ts';
import type { PagePort } from './pagePort.ts';

const parked = new Map<string, object>();
let files = 0;

/**
 * Where a file lies that the user dropped or picked; empty for one that the page made itself. The service asks the
 * browser for the path and approves it in the same step, so a page can never name a path of its own choice.
 */
export function createFilePath(port: PagePort): (file: object) => Promise<string> {
  Object.defineProperty(globalThis, parkedFilesGlobal, { value: parked, configurable: true });
  return async (file) => {
    const key = String(++files);
    parked.set(key, file);
    try {
      return String(await port.request(approvalChannel, [key]));
    } finally {
      parked.delete(key);
    }
  };
}
