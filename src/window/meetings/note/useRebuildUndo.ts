import { useState } from 'react';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { bridge } from '../../bridge/index.ts';
import { isTranscriptBusyRefusal } from '../reprocess/index.ts';
import type { PostMeetingPass } from './usePostMeetingPass.ts';
import { useRefusalToast } from './useRefusalToast.ts';

/** Keeps what a pass replaces that the user has asked for, until the note is closed or records on. */
export function useRebuildUndo(
  { id, transcript }: NoteItem,
  { state }: Pick<PostMeetingPass, 'state'>,
  isRecording: boolean,
) {
  const refuse = useRefusalToast();
  const [before, setBefore] = useState<string | null>(null);
  // It lacks the new lines, and the pass that follows them would offer it once more
  if (isRecording && before !== null) setBefore(null);
  // The user may go on with it until the pass begins
  if (state === 'queued' && before !== null && before !== transcript) setBefore(transcript);
  const isReplaced = state === 'done' && before !== null && before !== transcript;
  async function undo(): Promise<void> {
    const answer = await bridge.updateNote(id, { transcript: before }).catch(() => null);
    if (answer?.success) setBefore(null);
    else
      refuse(
        isTranscriptBusyRefusal(answer) ? 'notes.transcript.busy.refused' : 'notes.transcript.saveFailed',
      );
  }
  return {
    /** Called when a pass is asked for. */
    remember: () => setBefore(transcript),
    forget: () => setBefore(null),
    undo: isReplaced ? undo : null,
  };
}
