/*
 * Builds and sends the request to reprocess a meeting, and derives from the note's pipeline info
 * what can be shown beforehand, such as the current engine and what holds the request back.
 * buildReprocessRequest reduces the choices to the parts that are redone; sendReprocessRequest
 * passes the result to the function it is given and remembers the engine after a success. Hints
 * and refusals come back as text keys, which the caller translates.
 */
import type {
  MeetingPipelineInfo,
  ReprocessMeetingRequest,
  ReprocessMeetingResult,
} from '../../../shared/bridge/postMeetingRecords.ts';
import { isSpeakerCount } from '../../../shared/meetings/engineIds.ts';
import type { Translate } from '../../../shared/translate.ts';
import { rememberReprocessEngine } from './rememberedEngine.ts';
import { coverageReasonKey, reprocessRefusalKey } from './reprocessTexts.ts';

type Redo = ReprocessMeetingRequest['redo'];
type Info = MeetingPipelineInfo | null | undefined;

/** What the user has set in the dialog. */
export interface ReprocessChoices {
  redo: Redo;
  engineId: string | null;
  diarizerId: string | null;
  /** Null detects it. */
  numSpeakers: number | null;
  preferredLanguage?: string | null;
}

export function lastRunSpeakerCount(info: Info): number | null {
  const count = info?.lastRun?.numSpeakers;
  return isSpeakerCount(count) ? count : null;
}

/**
 * The last run names the engine; without one the entry for cached words does, and without that the
 * answer is null.
 */
export const currentReprocessEngineId = (info: Info): string | null =>
  info?.lastRun?.engineId ?? info?.cached.words ?? null;

/**
 * An empty list of tracks answers false: a missing system track counts only where some other track
 * is listed.
 */
export const isRoomOnlyRecording = (info: Info): boolean =>
  !!info && info.trackKinds.length > 0 && !info.trackKinds.includes('system');

export const autoSpeakerCountLabel = (expected: number | null | undefined, translate: Translate): string =>
  expected && expected > 0
    ? translate('notes.reprocess.autoFromCalendar', { n: expected })
    : translate('notes.reprocess.auto');

/**
 * Blank and auto both become undefined, which leaves the language out of the request.
 */
export function normalizeReprocessLanguage(preferred: string | null | undefined): string | undefined {
  const language = preferred?.trim();
  return language && language !== 'auto' ? language : undefined;
}

export function reprocessRedoHintKey({ words, speakers }: Redo): string | null {
  if (words) return speakers ? 'notes.reprocess.keeps.both' : 'notes.reprocess.keeps.words';
  return speakers ? 'notes.reprocess.keeps.speakers' : null;
}

/** Why the request cannot be sent. */
export function reprocessBlockingKey(info: Info, redo: Redo, engineId: string | null): string | null {
  // The order decides which reason is named when several apply. Missing info counts as missing
  // audio, while missing coverage blocks nothing.
  if (!info?.hasAudio) return reprocessRefusalKey('no-audio');
  if (info.recording) return reprocessRefusalKey('recording');
  if (info.coverage && !info.coverage.ok) return coverageReasonKey(info.coverage.reason);
  if (!redo.words && !redo.speakers) return reprocessRefusalKey('nothing-to-redo');
  return redo.words && !engineId ? 'notes.reprocess.noUsableModel' : null;
}

export function buildReprocessRequest(choices: ReprocessChoices): ReprocessMeetingRequest {
  const { redo, engineId, diarizerId, numSpeakers } = choices;
  const language = normalizeReprocessLanguage(choices.preferredLanguage);
  // What does not apply is left out rather than sent as undefined. A null numSpeakers is sent when
  // speakers are redone.
  return {
    redo: { words: !!redo.words, speakers: !!redo.speakers },
    ...(redo.words && engineId ? { engineId } : {}),
    ...(redo.speakers && { ...(diarizerId ? { diarizerId } : {}), numSpeakers }),
    ...(language && { language }),
  };
}

/** Answers the key of the text that says why it was not accepted, or null once it is queued. */
export async function sendReprocessRequest(
  send: (request: ReprocessMeetingRequest) => Promise<ReprocessMeetingResult | undefined>,
  choices: ReprocessChoices,
): Promise<string | null> {
  const request = buildReprocessRequest(choices);
  // A rejected send turns into undefined and so ends in the generic refusal instead of an
  // exception.
  const answer = await send(request).catch(() => undefined);
  if (!answer?.success) return reprocessRefusalKey(answer?.reason, answer?.coverage);
  // Set only when words are redone, so a request for speakers alone leaves the remembered engine
  // as it was.
  if (request.engineId) rememberReprocessEngine(request.engineId);
  return null;
}
