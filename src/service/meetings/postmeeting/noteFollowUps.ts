import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { titledOnImport } from '../../../shared/storage/importSource.ts';
import type { PostMeetingNeeds } from './postMeetingNeeds.ts';

type Needs = Pick<
  PostMeetingNeeds,
  'hub' | 'notes' | 'speakers' | 'namesChanged' | 'controlPanel' | 'logger'
>;

/** What follows when a pass has written a note. */
export function noteFollowUps({ hub, notes, speakers, namesChanged, controlPanel, logger }: Needs) {
  /** Only the control panel makes titles, so that no two windows make one each. */
  function requestNoteAutoTitle(noteId: number, reason: 'reprocessed' | 'after-call'): void {
    const panel = controlPanel();
    if (panel && !panel.destroyed) hub.push.to(panel, 'onNoteAutoTitleRequested', { noteId, reason });
    else logger.debug('Note auto-title skipped: no control panel', { noteId, reason }, 'meeting-audio');
  }

  return {
    requestNoteAutoTitle,

    /** The calendar's name outranks a voice's, and labels are suggested from both. */
    onNoteUpdated(note: NoteItem): void {
      hub.push.broadcastToWindows('onNoteUpdated', note);
      notes.effects.writeCopies(note);
      speakers.naming.tryAutoLabelOneOnOne(note.id);
      speakers.naming.matchNoteSpeakerProfiles(note.id);
      namesChanged(note.id);
      if (!titledOnImport(note.source_file)) requestNoteAutoTitle(note.id, 'reprocessed');
    },

    onNoteAdded(note: NoteItem): void {
      hub.push.broadcastToWindows('onNoteAdded', note);
      notes.effects.writeCopies(note);
      requestNoteAutoTitle(note.id, 'after-call');
    },
  };
}
