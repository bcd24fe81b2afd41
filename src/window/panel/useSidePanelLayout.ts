import { bridge } from '../bridge/index.ts';
import { useIsNarrowWindow, useIsRecordingInNarrowWindow } from '../meetings/recording/useNarrowWindow.ts';
import { setActiveNoteId, useNoteStore } from '../notes/store/index.ts';
import { usePanelStore } from './panelNavigation.ts';

/** In a narrow window an open note, or a meeting that is being recorded, takes all the room. */
export function useSidePanelLayout() {
  const isNarrow = useIsNarrowWindow();
  const isRecording = useIsRecordingInNarrowWindow();
  const showsNotes = usePanelStore(({ activeView }) => activeView === 'personal-notes');
  const hasNote = useNoteStore(({ activeNoteId }) => activeNoteId !== null);
  return {
    isOn: isRecording || (isNarrow && showsNotes && hasNote),
    exit(): void {
      if (isRecording || usePanelStore.getState().isDocked) void bridge.restoreFromMeetingMode();
      else setActiveNoteId(null);
      usePanelStore.setState({ isDocked: false });
    },
  };
}
