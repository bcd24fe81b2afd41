import { useMemo, useSyncExternalStore } from 'react';
import { useStore } from 'zustand';
import type { NoteItem } from '../../shared/bridge/noteRecords.ts';
import { isWholeNote } from '../../shared/notes/notePaging.ts';
import { PAGE_ENDING } from '../../shared/windows/pageEnding.ts';
import { bridge } from '../bridge/index.ts';
import { inBackground } from '../inBackground.ts';
import { logger } from '../logger.ts';
import { isWriting } from './isWriting.ts';
import { type DraftTexts, NoteDrafts, withDraft } from './noteDraft.ts';
import {
  getActiveNoteId,
  rescueWrittenNotes,
  subscribeNoteEvents,
  useActiveNote,
  useNoteStore,
} from './store/index.ts';

/** All that is typed into a note goes through here. */
export const noteDrafts = new NoteDrafts({
  write: (noteId, texts, over) => bridge.updateNote(noteId, texts, { origin: 'typing', over }),
  rowOf(noteId) {
    const { activeNote } = useNoteStore.getState();
    return activeNote?.id === noteId ? activeNote : null;
  },
  warn: (message, error) => void logger.warn(message, { error }, 'notes'),
});

/** A note that another device or program has just deleted takes no more writes. */
async function keepUnsaved(noteId: number, { title, content, enhanced_content }: DraftTexts): Promise<void> {
  const note = await bridge.getNote(noteId);
  const isUnsaved = (text: string | undefined, stored?: string | null) => text && text !== stored;
  const texts = {
    ...(title && { title }),
    ...(isUnsaved(content, note?.content) && { content }),
    ...(isUnsaved(enhanced_content, note?.enhanced_content) && { enhanced_content }),
  };
  if (texts.content || texts.enhanced_content) await bridge.keepNoteTexts(noteId, texts);
}

/** Called with each text of another writer that gave way to the user's keys. */
let tellOverruled: (title: string, keptId: number) => void = () => undefined;
export function hearOverruled(tell: typeof tellOverruled): void {
  tellOverruled = tell;
}

async function keepOverruled({ id, title }: NoteItem, texts: DraftTexts): Promise<void> {
  const { keptId } = await bridge.keepNoteTexts(id, texts);
  if (keptId) tellOverruled(title, keptId);
}

useNoteStore.subscribe(({ activeNoteId }, before) => {
  if (activeNoteId !== before.activeNoteId) void noteDrafts.flush();
});
subscribeNoteEvents((event) => {
  if (event.type === 'deleted') {
    const typed = noteDrafts.textsOf(event.id);
    if (typed) inBackground(keepUnsaved(event.id, typed), 'Failed to keep what was typed', 'notes');
    noteDrafts.forget(event.id);
  } else if (event.type === 'updated' && isWholeNote(event.note)) {
    const overruled = noteDrafts.hear(event.note);
    if (Object.keys(overruled).length > 0)
      inBackground(keepOverruled(event.note, overruled), 'Failed to keep a replaced text', 'notes');
  }
});
/** Whoever deletes a note by hand has left its text. */
rescueWrittenNotes((noteId) => {
  if (!isWriting() || !document.hasFocus() || !noteDrafts.isInTheMiddleOf(noteId)) return null;
  const isLive = async () => (await bridge.getNote(noteId))?.deleted_at === null;
  return bridge
    .restoreNote(noteId)
    .then(isLive)
    .catch(() => false);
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
