/*
 * Answers the commands for local speech models, for transcribing a file and for the stored
 * dictations. A transcription first settles the file and the model, so that mistakes of the caller
 * are refused before an engine is started. Throwing a Refusal blames the caller, while a plain
 * Error is logged by the gate and reported as internal. The stored rows are read through the
 * history and the search, but deleted through the archive.
 */
import { realpathSync, statSync } from 'node:fs';
import { attempt } from '../../../shared/attempt.ts';
import { getBaseLanguageCode } from '../../../shared/config/languageRegistry.ts';
import { textOf } from '../../../shared/looseJson.ts';
import { NOTHING_HEARD } from '../../../shared/speech/nothingHeard.ts';
import type { LocalTranscriptionModel } from '../../speech/localTranscriptionModels.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import type { DictationArchive } from '../../storage/history/dictationArchive.ts';
import {
  invalid,
  item,
  list,
  notFound,
  parsePositiveIntQuery,
  type RouteHandlers,
  requireId,
} from './routeRequest.ts';

export interface SpeechRouteNeeds {
  database: Pick<DatabaseManager, 'history' | 'dictationSearch'>;
  dictations: Pick<DictationArchive, 'deleteTranscriptionInternal' | 'deleteTranscriptionAudio'>;
  listModels(): LocalTranscriptionModel[];
  transcribe(
    path: string,
    options: { provider: string; model: string; language?: string; signal: AbortSignal },
  ): Promise<{ success: boolean; text?: string; code?: string; error?: string; message?: string }>;
}

function requireAudioFile(path: unknown): string {
  if (typeof path !== 'string' || !path.trim()) throw invalid("'path' must be the path of an audio file");
  // Links are followed, and the engine gets the real path. Whatever makes the lookup fail, such as
  // a missing file or a folder that may not be read, is answered as not found.
  const file = attempt(() => realpathSync(path), null);
  if (!file) throw notFound(`No file at ${path}`);
  if (!statSync(file).isFile()) throw invalid("'path' must point to a file, not a directory");
  return file;
}

/** One that is not downloaded is refused here, so that an engine's own error always means a failure. */
function requireLocalModel(
  name: unknown,
  models: readonly LocalTranscriptionModel[],
): LocalTranscriptionModel {
  if (name !== undefined && typeof name !== 'string') throw invalid("'model' must be a string");
  // A given name has to match exactly. A missing or empty name takes the entry marked as default.
  const chosen = models.find((entry) => (name ? entry.model === name : entry.default));
  if (!chosen && name)
    throw invalid(`Unknown model '${name}'. Available: ${models.map(({ model }) => model).join(', ')}`);
  // Reached only without a name, when no entry is the default; an unknown name was refused above
  // with the list of available ones.
  if (!chosen) {
    throw invalid(
      "No local transcription model is selected. Choose one in Orvane under Settings › Dictation, or pass 'model'.",
    );
  }
  if (!chosen.downloaded) {
    throw invalid(
      `Model '${chosen.model}' is not downloaded. Open Orvane and download it under Settings › Models.`,
    );
  }
  return chosen;
}

/**
 * Checking with satisfies keeps the exact set of commands in the type, so the table that spreads
 * these routes in can still be tested for completeness.
 */
export const speechRoutes = ({
  database: { history, dictationSearch },
  dictations,
  listModels,
  transcribe,
}: SpeechRouteNeeds) =>
  ({
    'models list': () => item(listModels()),
    async transcribe({ body, signal }) {
      const file = requireAudioFile(body.path);
      const { provider, model } = requireLocalModel(body.model, listModels());
      // Where no base code is found the language is left out, and the request is not refused for
      // it.
      const language = getBaseLanguageCode(textOf(body.language).toLowerCase()) ?? undefined;
      const heard = await transcribe(file, { provider, model, language, signal });
      if (heard.success) return item({ text: heard.text, provider, model });
      // Silence is a valid outcome: the caller gets a successful reply with empty text and a
      // warning, and can tell it from an engine that failed.
      if (heard.code === NOTHING_HEARD.code) {
        return item({ text: '', provider, model, warning: 'No speech detected' });
      }
      // Path and model have been checked by now, so this is no mistake of the caller and must not
      // be a Refusal.
      throw new Error(heard.error || heard.message || 'Local transcription failed');
    },
    'transcriptions list': (request) =>
      list(history.getTranscriptions(parsePositiveIntQuery(request, 'limit') ?? 50)),
    'transcriptions search'(request) {
      const words = request.query.get('q');
      // Blank words are refused, but others are passed on untrimmed.
      if (!words?.trim()) throw invalid('Search query is required');
      return list(
        dictationSearch.searchTranscriptions(words, parsePositiveIntQuery(request, 'limit') ?? undefined),
      );
    },
    'transcriptions get'(request) {
      const id = requireId(request, 'transcription');
      const row = history.getTranscriptionById(id);
      // A row marked as deleted can still be found by its id, so it is answered like one that does
      // not exist.
      if (!row || row.deleted_at) throw notFound(`Transcription ${id} not found`);
      return item(row);
    },
    'transcriptions delete'(request): undefined {
      // Returning nothing makes the gate send a status without a body.
      const id = requireId(request, 'transcription');
      if (!dictations.deleteTranscriptionInternal(id).success)
        throw notFound(`Transcription ${id} not found`);
    },
    'transcriptions delete-audio'(request): undefined {
      const id = requireId(request, 'transcription');
      // Unlike the deletion above, a failure here is reported as internal and not as a missing
      // transcription.
      if (!dictations.deleteTranscriptionAudio(id).success)
        throw new Error(`Failed to delete audio for transcription ${id}`);
    },
  }) satisfies Partial<RouteHandlers>;
