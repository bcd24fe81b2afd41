/*
 * Builds the table in which the gate looks up the handler of a command. The health, status and
 * transcript routes are written here, and those for notes, dictionary and speech are spread in
 * from their own modules. Handlers refuse a request by throwing.
 */
import { BRIDGE_FILE_VERSION } from '../../../shared/cli/cliProtocol.ts';
import { type TranscriptExportNeeds, TranscriptExportService } from '../export/transcriptExportService.ts';
import { type DictionaryRouteNeeds, dictionaryRoutes } from './dictionaryRoutes.ts';
import { type NoteRouteNeeds, noteRoutes } from './noteRoutes.ts';
import {
  item,
  list,
  notFound,
  parseFlagQuery,
  parsePositiveIntQuery,
  type RouteHandlers,
  requireId,
} from './routeRequest.ts';
import { type SpeechRouteNeeds, speechRoutes } from './speechRoutes.ts';

/**
 * One object serves the route groups together, and each picks its own part from it.
 */
export type RouteNeeds = NoteRouteNeeds &
  DictionaryRouteNeeds &
  SpeechRouteNeeds &
  TranscriptExportNeeds & { version: string };

export function routeHandlers(needs: RouteNeeds): RouteHandlers {
  const transcripts = new TranscriptExportService(needs);
  return {
    health: () => item({ ok: true, version: 1 }),
    status: () => item({ appVersion: needs.version, bridgeVersion: BRIDGE_FILE_VERSION }),
    'transcripts list': async (request) =>
      list(
        await transcripts.list({
          includeDeleted: parseFlagQuery(request, 'include_deleted'),
          limit: parsePositiveIntQuery(request, 'limit'),
        }),
      ),
    'transcripts get'(request) {
      // The id arrives as text. 'abc' becomes NaN, which is no positive id, and is refused before
      // the store is asked.
      const id = requireId(request, 'transcript');
      // A missing flag reads as false.
      const document = transcripts.get(id, { includeDeleted: parseFlagQuery(request, 'include_deleted') });
      if (!document) throw notFound(`Transcript ${id} not found`);
      return item(document);
    },
    ...noteRoutes(needs),
    ...dictionaryRoutes(needs),
    ...speechRoutes(needs),
  };
}
