// One window records one meeting at a time. Whoever starts another is asked which it shall be.
import { create } from 'zustand';

export interface RecordingSwitch {
  runningTitle: string | null;
  nextTitle: string | null;
}

export const useRecordingSwitch = create<{ question: RecordingSwitch | null }>()(() => ({ question: null }));

let answerQuestion: ((isWanted: boolean) => void) | null = null;

/** Declined while the same question is on the screen. */
export async function askToSwitchRecording(question: RecordingSwitch): Promise<boolean> {
  if (answerQuestion) return false;
  return new Promise((resolve) => {
    answerQuestion = resolve;
    useRecordingSwitch.setState({ question });
  });
}

export function answerRecordingSwitch(isWanted: boolean): void {
  const answer = answerQuestion;
  answerQuestion = null;
  useRecordingSwitch.setState({ question: null });
  answer?.(isWanted);
}
