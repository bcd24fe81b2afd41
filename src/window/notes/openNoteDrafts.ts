import { useMemo, useSyncExternalStore } from 'react';
import { useStore } from 'zustand';
import type { NoteItem } from '../../shared/bridge/noteRecords.ts';
import { isWholeNote } from '../../shared/notes/notePaging.ts';
import { PAGE_ENDING } from '../../shared/windows/pageEnding.ts';
import { bridge } from '../bridge/index.ts';
import { inBackground } from '../inBackground.ts';
import { logger } from '../logger.ts';
import { type DraftTexts, NoteDrafts, withDraft } from './noteDraft.ts';
import { getActiveNoteId, subscribeNoteEvents, useActiveNote, useNoteStore } from './store/index.ts';

/** All that is typed into a note goes through here. */
export const noteDrafts = new NoteDrafts({
  write: bridge.updateNote,
  warn: (message, error) => void logger.warn(message, { error }, 'notes'),
});

/** In Recently deleted, like the loser of any conflict between two devices. */
async function keepOverruled(title: string, text: string): Promise<void> {
  const { note } = await bridge.saveNote(title, text);
  if (note) await bridge.deleteNote(note.id);
}

/** A note that another device or program has just deleted takes no more writes. */
async function keepUnsaved(noteId: number, { title, ...typed }: DraftTexts): Promise<void> {
  const note = await bridge.getNote(noteId);
  for (const field of ['content', 'enhanced_content'] as const) {
    const text = typed[field];
    if (text && text !== note?.[field]) await keepOverruled(title ?? note?.title ?? '', text);
  }
}

useNoteStore.subscribe(({ activeNoteId, activeNote }, before) => {
  if (activeNoteId !== before.activeNoteId) void noteDrafts.flush();
  if (!activeNote || activeNote.id !== before.activeNote?.id) return;
  for (const text of noteDrafts.overruledIn(before.activeNote, activeNote))
    inBackground(keepOverruled(activeNote.title, text), 'Failed to load notes', 'notes');
});
subscribeNoteEvents((event) => {
  if (event.type === 'deleted') {
    const typed = noteDrafts.textsOf(event.id);
    if (typed) inBackground(keepUnsaved(event.id, typed), 'Failed to keep what was typed', 'notes');
    noteDrafts.forget(event.id);
  } else if (event.type === 'updated' && isWholeNote(event.note)) noteDrafts.hear(event.note);
});
// A page that ends does not take its views down first
for (const moment of [PAGE_ENDING, 'beforeunload', 'blur']) addEventListener(moment, noteDrafts.flush);

const TYPING_PAUSE_MS = 150;

/** An editor shows its own keys, so the page around it is drawn anew only when the typing pauses. The title is no editor. */
function followDrafts(redraw: () => void): () => void {
  let pause: ReturnType<typeof setTimeout> | undefined;
  const stop = noteDrafts.store.subscribe((now, before) => {
    const id = getActiveNoteId() ?? 0;
    clearTimeout(pause);
    if (now.unconfirmed[id]?.title !== before.unconfirmed[id]?.title) redraw();
    else pause = setTimeout(redraw, TYPING_PAUSE_MS);
  });
  return () => {
    clearTimeout(pause);
    stop();
  };
}

/** The open note with what the user has typed into it. */
export function useShownNote(): NoteItem | null {
  const note = useActiveNote();
  const texts = useSyncExternalStore(followDrafts, () => noteDrafts.textsOf(note?.id ?? 0));
  return useMemo(() => note && withDraft(note, texts), [note, texts]);
}

export const useIsSaving = (): boolean => useStore(noteDrafts.store, ({ isSaving }) => isSaving);
