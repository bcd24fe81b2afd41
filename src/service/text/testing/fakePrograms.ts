import type { LinuxSessionInfo } from '../../../shared/linuxSession.ts';
import type { ProgramOutcome, RunOptions } from '../../core/processes/runProgram.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';

type Answer = Partial<ProgramOutcome>;
export type Answers = Record<string, Answer | ((args: readonly string[]) => Answer)>;

export const hung: Answer = { ended: 'timeout', code: null };
export const failed: Answer = { code: 1 };

/** Stands for the programs of any machine: those named are there and end well unless told otherwise. */
export class FakePrograms implements OutsidePrograms {
  /** The command lines, in order. */
  readonly runs: string[] = [];
  readonly inputs: Array<RunOptions['input']> = [];
  answers: Answers;

  constructor(answers: Answers = {}) {
    this.answers = answers;
  }

  commandExists = (command: string) => command in this.answers;
  stop = () => undefined;
  helper = (name: string) => (name in this.answers ? name : null);
  resource = this.helper;

  /** Prints its whole answer at once. */
  follow: OutsidePrograms['follow'] = (program, args, { input, onLine }) => {
    const ended = this.run(program, args, input === undefined ? {} : { input }).then((outcome) => {
      const lines = outcome.stdout.split('\n');
      const rest = lines.pop() ?? '';
      for (const line of lines) onLine(line);
      return { error: outcome.error, stderr: outcome.stderr, rest };
    });
    return { ended, stop: () => undefined };
  };

  run = async (
    program: string,
    args: readonly string[],
    options: RunOptions = {},
  ): Promise<ProgramOutcome> => {
    this.runs.push([program, ...args].join(' '));
    if (options.input !== undefined) this.inputs.push(options.input);
    const outcome = { code: 0, stdout: '', stderr: '', ended: 'itself', error: null } as const;
    const answer = this.answers[program];
    if (answer === undefined) {
      return { ...outcome, code: null, ended: 'not-started', error: new Error(`${program} is missing`) };
    }
    return { ...outcome, ...(typeof answer === 'function' ? answer(args) : answer) };
  };
}

const x11: LinuxSessionInfo = {
  isWayland: false,
  desktop: 'other',
  kdeVersion: 0,
  xwaylandAvailable: false,
};

/** An X11 session, or the Wayland session of a desktop. */
export const aSession = (wayland?: Partial<LinuxSessionInfo>) => (): LinuxSessionInfo =>
  wayland ? { ...x11, isWayland: true, ...wayland } : x11;
