import { bridge } from '../bridge/index.ts';
import { setActiveNoteId, setActiveView, useNoteStore } from '../notes/store/index.ts';
import { usePanelStore } from './panelNavigation.ts';
import { useIsNarrowWindow, useIsRecordingInNarrowWindow } from './useNarrowWindow.ts';

/** Below this the tree and what it leads to take turns. */
const ONE_COLUMN_BELOW_PX = 640;

useNoteStore.subscribe((now, before) => {
  const hasChosen =
    now.activeContext !== before.activeContext ||
    now.activeView !== before.activeView ||
    now.labelPane !== before.labelPane ||
    now.activeNoteId !== before.activeNoteId;
  if (hasChosen) usePanelStore.setState({ wantsNotesTree: false });
});

/** In a narrow window an open note, or a meeting that is being recorded, takes all the room. */
export function useSidePanelLayout() {
  const isNarrow = useIsNarrowWindow();
  const hasOneColumn = useIsNarrowWindow(ONE_COLUMN_BELOW_PX);
  const isRecording = useIsRecordingInNarrowWindow();
  const showsNotes = usePanelStore(({ activeView }) => activeView === 'personal-notes');
  const wantsTree = usePanelStore(({ wantsNotesTree }) => wantsNotesTree);
  const hasNote = useNoteStore(({ activeNoteId }) => activeNoteId !== null);
  const isPaneAlone = (isNarrow && hasNote) || (hasOneColumn && !wantsTree);
  return {
    isOn: isRecording || (showsNotes && isPaneAlone),
    /** The tree stands alone. */
    isTreeAlone: hasOneColumn && !isRecording && !isPaneAlone,
    exit(): void {
      if (isRecording || usePanelStore.getState().isDocked) void bridge.restoreFromMeetingMode();
      else if (hasNote) setActiveNoteId(null);
      else {
        // So that choosing the same view again leads back to it
        setActiveView(null);
        usePanelStore.setState({ wantsNotesTree: true });
      }
      usePanelStore.setState({ isDocked: false });
    },
  };
}
