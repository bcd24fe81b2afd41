import { answerWithin } from '../../../shared/async/answerWithin.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import type { HelperCommand } from './textMonitorHelper.ts';

/** `unknown` where a program does not show what it takes. */
export type EditableVerdict = 'editable' | 'not_editable' | 'unknown';

/** Empty where there are none, or where they cannot be told. */
export type LettersBesideCaret = [before: string, behind: string];

export interface FocusedPlace {
  verdict: EditableVerdict;
  beside?: LettersBesideCaret;
}

const VERDICTS: Readonly<Record<string, EditableVerdict>> = {
  EDITABLE: 'editable',
  NOT_EDITABLE: 'not_editable',
};

/** A helper that does not know the question goes on to watch the field, so its first line is its answer. */
export async function askWhetherEditable(
  programs: Pick<OutsidePrograms, 'follow'>,
  { command, args }: HelperCommand,
  question: readonly string[],
  timeoutMs: number,
): Promise<FocusedPlace> {
  let stop = () => {};
  const answer = new Promise<string>((resolve) => {
    const probe = programs.follow(command, [...args, ...question], { onLine: resolve });
    stop = probe.stop;
    probe.ended.then(({ rest }) => resolve(rest));
  });
  const line = await answerWithin(answer, timeoutMs, '');
  stop();
  const [word = '', ...letters] = line.trim().split(' ');
  const verdict = VERDICTS[word] ?? 'unknown';
  const [before, behind] = letters.map((code) => (code === '0' ? '' : String.fromCodePoint(Number(code))));
  return before === undefined || behind === undefined ? { verdict } : { verdict, beside: [before, behind] };
}
