// One window records one meeting at a time. Whoever starts another is asked which it shall be.
import { create } from 'zustand';
import { type StartRecordingArgs, useMeetingRecordingStore } from './meetingRecordingState.ts';

/** With the title at its start. */
export type RecordedNote = Pick<StartRecordingArgs, 'noteId' | 'noteTitle'>;

export interface RecordingSwitch {
  running: RecordedNote;
  next: RecordedNote;
}

export const useRecordingSwitch = create<{ question: RecordingSwitch | null }>()(() => ({ question: null }));

let answerQuestion: ((isWanted: boolean) => void) | null = null;

/** Declined while the same question is on the screen, and once the recording that it is about has ended. */
export async function askToSwitchRecording(question: RecordingSwitch): Promise<boolean> {
  if (answerQuestion) return false;
  const unsubscribe = useMeetingRecordingStore.subscribe(
    ({ isRecording }) => !isRecording && answerRecordingSwitch(false),
  );
  const answer = new Promise<boolean>((resolve) => {
    answerQuestion = resolve;
    useRecordingSwitch.setState({ question });
  });
  return answer.finally(unsubscribe);
}

export function answerRecordingSwitch(isWanted: boolean): void {
  const answer = answerQuestion;
  answerQuestion = null;
  useRecordingSwitch.setState({ question: null });
  answer?.(isWanted);
}
