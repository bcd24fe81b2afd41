import { useEffect, useEffectEvent, useRef, useState } from 'react';
import {
  availableNoteTabs,
  enteredProcessing,
  initialNoteTab,
  type NoteContents,
  type NoteTab,
  rememberedNoteTab,
  rememberNoteTab,
} from '../../../shared/meetings/view/index.ts';
import { isWriting } from '../../notes/isWriting.ts';

/** Asks the list to bring a turn to its middle. Each request is a new object, and is met once. */
export interface ScrollRequest {
  turnId: string;
  flash: boolean;
}

export function useNoteTabs(
  noteId: number,
  contents: NoteContents & { isMeeting: boolean },
  actionStatus: string,
) {
  const { isRecording } = contents;
  const available = availableNoteTabs(contents);
  const [selected, setSelected] = useState(() =>
    initialNoteTab({ ...contents, available, remembered: rememberedNoteTab(noteId) }),
  );
  const [hadTabs, setHadTabs] = useState(available !== null);
  if ((available !== null) !== hadTabs) {
    setHadTabs(available !== null);
    // They may come back while the user writes into the text that has taken their place
    if (!available) setSelected('notes');
  }
  const [scrollRequest, setScrollRequest] = useState<ScrollRequest | null>(null);

  function choose(tab: NoteTab, request: ScrollRequest | null = null): void {
    rememberNoteTab(noteId, tab);
    setSelected(tab);
    setScrollRequest(request);
  }

  const before = useRef({ isRecording, actionStatus });
  const showSummary = useEffectEvent(() => choose('summary'));
  useEffect(() => {
    const hasBegun = isRecording && !before.current.isRecording;
    // A page that the user has chosen to write on stays
    if (hasBegun && !isWriting() && rememberedNoteTab(noteId) !== 'notes') setSelected('transcript');
    if (enteredProcessing(before.current.actionStatus, actionStatus) && !isWriting()) showSummary();
    if (isRecording) setScrollRequest(null);
    before.current = { isRecording, actionStatus };
  }, [noteId, isRecording, actionStatus]);

  return {
    available,
    active: available?.[selected] ? selected : ('notes' as NoteTab),
    scrollRequest,
    choose: (tab: NoteTab) => choose(tab),
    openTurn: (turnId: string, flash = true) => choose('transcript', { turnId, flash }),
  };
}
