import { fieldsOf, parseJson } from '../../shared/looseJson.ts';
import { PAGE_RETURNING } from '../../shared/windows/pageEnding.ts';
import { getNoteState, type NoteState, setNoteState } from '../notes/store/index.ts';
import { readPreference, removePreference, writePreference } from '../preferences.ts';
import { CONTROL_PANEL_VIEWS, showView, usePanelStore } from './panelNavigation.ts';

const PLACE = 'placeBeforeRestart';

function keepPlace(): void {
  const { activeContext, activeNoteId, activeView, labelPane } = getNoteState();
  const notes = { activeContext, activeNoteId: activeNoteId || null, activeView, labelPane };
  writePreference(PLACE, JSON.stringify({ view: usePanelStore.getState().activeView, notes }));
}

/** Another version takes over by itself, and whoever reads a note meanwhile finds it open again. Answers its end. */
export function returnToPlace(): () => void {
  const { view, notes } = fieldsOf(parseJson(readPreference(PLACE) ?? ''));
  removePreference(PLACE);
  const known = CONTROL_PANEL_VIEWS.find((name) => name === view);
  if (known) {
    setNoteState(fieldsOf(notes) as Partial<NoteState>);
    showView(known);
  }
  addEventListener(PAGE_RETURNING, keepPlace);
  return () => removeEventListener(PAGE_RETURNING, keepPlace);
}
