import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import { parseTranscriptMeta } from '../../../shared/meetings/view/transcriptMeta.ts';
import { bridge } from '../../bridge/index.ts';

/** A tick reads the list of done actions and writes it whole: two at once would lose one. */
const ticks = new SerialQueue();

/** Answers whether it is stored. */
export const markActionDone = (noteId: number, actionId: string): Promise<boolean> =>
  ticks
    .run(async () => {
      const note = await bridge.getNote(noteId);
      if (!note) return false;
      const { actionsDone = [] } = parseTranscriptMeta(note.transcript_meta);
      const patch = { actionsDone: [...new Set([...actionsDone, actionId])] };
      return (await bridge.updateNoteTranscriptMeta(noteId, patch)).success;
    })
    .catch(() => false);
