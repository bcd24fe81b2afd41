import { setActiveNoteId, useActiveNoteId } from '../notes/store/index.ts';
import { usePanelStore } from './panelNavigation.ts';

/** In a narrow window an open note takes all the room. */
export function useSidePanelLayout() {
  const showsNotes = usePanelStore(({ activeView }) => activeView === 'personal-notes');
  const hasNote = useActiveNoteId() !== null;
  return { isOn: innerWidth < 1024 && showsNotes && hasNote, exit: () => setActiveNoteId(null) };
}
