// This window's work on notes. The models behind it are loaded by the first request.
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { getSettings, i18n } from '../../settings/index.ts';
import {
  NoteActionRunner,
  type NoteActionState,
  type NoteWorkNeeds,
  selectNoteActionState,
} from './actionProcessingStore.ts';
import { NoteTitles } from './noteTitles.ts';

export type {
  ActionErrorEvent,
  NoteActionState,
} from './actionProcessingStore.ts';

const loadModels = async () => (await import('../reasoning.ts')).reasoningService;
const models: NoteWorkNeeds['models'] = {
  processText: async (...request) => (await loadModels()).processText(...request),
  streamText: async (...request) => (await loadModels()).streamText(...request),
};
const needs = { models, bridge, getSettings, translate: i18n.t, logger };

export const noteActions = new NoteActionRunner(needs);

export const useNoteActionState = (noteId: number | null): NoteActionState =>
  noteActions.store((state) => selectNoteActionState(state, noteId));

export const { queueAutoTitle: queueNoteAutoTitle, titleOnRequest: titleNoteOnRequest } = new NoteTitles(
  needs,
);
