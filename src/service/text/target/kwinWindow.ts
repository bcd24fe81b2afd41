import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { deferred } from '../../../shared/async/deferred.ts';
import { APPLICATION_ID } from '../../../shared/brand.ts';
import type { Logger } from '../../../shared/logger.ts';
import { SessionBus } from '../../../shell/index.ts';
import { withPrivateFolder } from '../../core/processes/safeTempDir.ts';

export interface KwinWindow {
  id: string;
  windowClass: string | null;
  pid: number | null;
}

/** On a busy machine. Without an answer the assistant would not see what is marked. */
const ANSWER_MS = 3000;
const KWIN = 'org.kde.KWin';
const LISTENER = { path: '/FrontWindow', interface: `${APPLICATION_ID}.FrontWindow`, method: 'Tell' };

/** The window in front on KDE, an X11 one too. Only a script inside the compositor learns of it, and calls us. */
export async function findKwinWindow(logger: Logger): Promise<KwinWindow | null> {
  const bus = await SessionBus.connect();
  if (!bus) return null;
  try {
    const heard = deferred<string>();
    const run = (answer: string) => {
      heard.resolve(answer);
      return [];
    };
    const methods = { [LISTENER.method]: { answers: '', run } };
    bus.serve(LISTENER.path, { interface: LISTENER.interface, properties: {}, methods });
    const unload = await runInKwin(bus, tellFrontWindow(bus.name));
    const answer = await answerWithin(heard.promise, ANSWER_MS, '');
    await unload();
    return readWindow(answer);
  } catch (error) {
    logger.warn('KWin did not name the window in front', { error: String(error) }, 'clipboard');
    return null;
  } finally {
    bus.stop();
  }
}

/** Plasma 5 calls it a client. */
const tellFrontWindow = (listener: string): string => {
  const address = [listener, LISTENER.path, LISTENER.interface, LISTENER.method].map((part) =>
    JSON.stringify(part),
  );
  return `const window = workspace.activeWindow || workspace.activeClient;
callDBus(${address}, window ? [window.internalId, window.pid, window.resourceClass].join(' ') : '');
`;
};

function readWindow(answer: string): KwinWindow | null {
  const [id = '', pid, ...windowClass] = answer.split(' ');
  if (!id) return null;
  return { id, windowClass: windowClass.join(' ').toLowerCase() || null, pid: Number(pid) || null };
}

/** Answers how to take the script away again. */
async function runInKwin(bus: SessionBus, script: string): Promise<() => Promise<unknown>> {
  const scripting = { destination: KWIN, path: '/Scripting', interface: 'org.kde.kwin.Scripting' };
  const name = `orvane-${process.pid}-${performance.now()}`;
  // The compositor runs whatever stands in the file, so nobody else may write to its folder
  return withPrivateFolder('front-window', async (folder) => {
    const file = join(folder, 'frontWindow.js');
    await writeFile(file, script);
    const load = { member: 'loadScript', signature: 'ss', body: [file, name] };
    const [number] = await bus.call({ ...scripting, ...load });
    const start = (path: string) =>
      bus.call({ destination: KWIN, path, interface: 'org.kde.kwin.Script', member: 'run' });
    // Plasma 5 has it under its bare number
    await start(`/Scripting/Script${number}`).catch(() => start(`/${number}`));
    return () => bus.call({ ...scripting, member: 'unloadScript', signature: 's', body: [name] });
  });
}
