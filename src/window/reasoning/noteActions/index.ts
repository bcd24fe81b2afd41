// This window's work on notes. The models behind it are loaded by the first request.
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { getSettings, i18n } from '../../settings/index.ts';
import {
  IDLE_ACTION,
  NoteActionRunner,
  type NoteActionState,
  type NoteWorkNeeds,
} from './noteActionRunner.ts';
import { NoteTitles } from './noteTitles.ts';

export type { ActionErrorEvent, ActionRequest, NoteActionState, OrvaneHint } from './noteActionRunner.ts';
export type { TitleOutcome } from './noteTitles.ts';

const loadModels = async () => (await import('../reasoning.ts')).reasoningService;
const models: NoteWorkNeeds['models'] = {
  processText: async (...request) => (await loadModels()).processText(...request),
  streamText: async (...request) => (await loadModels()).streamText(...request),
};
const needs = { models, bridge, getSettings, translate: i18n.t, logger };

export const noteActions = new NoteActionRunner(needs);

export const useNoteActionState = (noteId: number | null): NoteActionState =>
  noteActions.store(({ noteStates }) => (noteId !== null && noteStates[noteId]) || IDLE_ACTION);

export const { queueAutoTitle: queueNoteAutoTitle, titleOnRequest: titleNoteOnRequest } = new NoteTitles(
  needs,
);
