import type { OutsidePrograms } from '../outsidePrograms.ts';

/** The X11 window that has the focus. */
export interface ActiveWindow {
  /** In decimal. */
  id: string | null;
  /** Lower-cased. */
  windowClass: string | null;
  pid: number | null;
  /** No program has the focus, so pressed keys would be lost. */
  isNobody?: true;
  isFileDialog?: true;
}

/** On a busy machine too. Who is taken for another program gets no answer to what he has marked. */
const ANSWER_MS = 3000;
const NOBODY_IN_FRONT = 3;
export const unknownWindow: ActiveWindow = { id: null, windowClass: null, pid: null };

const positive = (text: string | null | undefined): number | null => Number(text) || null;

/** Our own helper tells all of it in one run; without it `xdotool` is asked for one thing after the other. */
export async function findActiveWindow(programs: OutsidePrograms): Promise<ActiveWindow> {
  const helper = programs.helper('linux-fast-paste');
  if (helper !== null) {
    const { code, stdout } = await programs.run(helper, ['--active-window'], { timeoutMs: ANSWER_MS });
    if (code === 0) return readHelperAnswer(stdout);
    if (code === NOBODY_IN_FRONT) return { ...unknownWindow, isNobody: true };
  }
  return programs.commandExists('xdotool') ? askXdotool(programs) : unknownWindow;
}

/** Of what the helper tells about a window. */
export const readFileDialog = (text: string): { isFileDialog?: true } =>
  /^FILE_DIALOG$/m.test(text) ? { isFileDialog: true } : {};

function readHelperAnswer(text: string): ActiveWindow {
  const value = (name: string) => new RegExp(`^${name} (.+)$`, 'm').exec(text)?.[1] ?? null;
  return {
    id: value('WINDOW'),
    windowClass: value('CLASS')?.toLowerCase() ?? null,
    pid: positive(value('PID')),
    ...readFileDialog(text),
  };
}

async function askXdotool(programs: OutsidePrograms): Promise<ActiveWindow> {
  const ask = async (...args: string[]): Promise<string | null> => {
    const { code, stdout } = await programs.run('xdotool', args, { timeoutMs: ANSWER_MS });
    return (code === 0 && stdout.trim()) || null;
  };
  const id = await ask('getactivewindow');
  const about = (question: string) => ask(...(id === null ? ['getactivewindow', question] : [question, id]));
  const [windowClass, pid] = await Promise.all([about('getwindowclassname'), about('getwindowpid')]);
  return { id, windowClass: windowClass?.toLowerCase() ?? null, pid: positive(pid) };
}
