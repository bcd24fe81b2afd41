/*
 * Checks a wish to run a pass again, stores it with the note's audio and queues the note. Checks
 * go from the request's form through the chosen engines to the note and its audio, and the first
 * obstacle becomes the refusal. A rebuild skips the checks of form, engines and coverage, but both
 * ways end in the same step, which stores the request before it queues the note.
 */
import type {
  DiarizationEngine,
  ReprocessEngine,
  ReprocessMeetingRefusal,
  ReprocessMeetingRequest,
  ReprocessMeetingResult,
} from '../../../shared/bridge/postMeetingRecords.ts';
import { DEFAULT_REDO, type PendingReprocessRequest } from '../../../shared/meetings/audioMeta.ts';
import { isLanguageChoice, isSpeakerCount } from '../../../shared/meetings/engineIds.ts';
import { isPlainObject, positiveIdOrNull } from '../../storage/values.ts';
import type { MeetingAudioArchive } from '../archive/meetingAudioArchive.ts';
import { evaluateArchiveCoverage } from '../archive/meetingAudioCoverage.ts';
import type { LogMeetingEvent } from '../capture/records.ts';
import type { PassEngines } from './passEngines.ts';

export type AcceptedRequest = Omit<PendingReprocessRequest, 'id' | 'requestedAt'>;

export interface ReprocessRequestNeeds {
  archive: Pick<MeetingAudioArchive, 'read' | 'setPendingRequest'>;
  engines: Pick<PassEngines, 'listEngines' | 'listDiarizers' | 'canRunPass' | 'canTellSpeakers'>;
  queue: { queueMeetingReprocess(noteId: number): void };
  isNoteRecording(noteId: number): boolean;
  log: LogMeetingEvent;
}

/**
 * The type parameter keeps the literal reason, so callers get a precise refusal type and not the
 * whole union.
 */
const refuse = <Reason extends ReprocessMeetingRefusal>(reason: Reason) => ({
  success: false as const,
  reason,
});

function whyNot(
  id: unknown,
  list: () => Array<ReprocessEngine | DiarizationEngine>,
  unknown: ReprocessMeetingRefusal,
): ReprocessMeetingRefusal | undefined {
  // An id left out means no choice and no obstacle, and the list is then not even asked for. Null
  // is not the same: it is searched for and refused as unknown.
  if (id === undefined) return undefined;
  const entry = list().find((candidate) => candidate.id === id);
  // An entry that is found without a reason gives undefined, which lets the request go on.
  return entry ? entry.unavailableReason : unknown;
}

/** Takes the user's wishes to run a pass again, and says at once why one cannot run. */
export class ReprocessRequests {
  readonly #needs: ReprocessRequestNeeds;

  constructor(needs: ReprocessRequestNeeds) {
    this.#needs = needs;
  }

  requestMeetingReprocess(noteId: number, wanted: ReprocessMeetingRequest): ReprocessMeetingResult {
    if (positiveIdOrNull(noteId) === null) return refuse('invalid-note');
    // Comes before the fields are read, since the request may be null or another value despite its
    // type.
    if (!isPlainObject(wanted as unknown)) return refuse('invalid-request');
    // Nothing but true counts, so a truthy value such as 1 asks for no work.
    const redo = { words: wanted.redo?.words === true, speakers: wanted.redo?.speakers === true };
    if (!redo.words && !redo.speakers) return refuse('nothing-to-redo');
    const obstacle = this.#obstacleOfChoices(wanted) ?? this.#obstacleOfNote(noteId);
    if (obstacle) return refuse(obstacle);
    const { reason: coverage } = evaluateArchiveCoverage(this.#needs.archive.read(noteId));
    if (coverage) return { ...refuse('coverage'), coverage };
    const { engineId, diarizerId, numSpeakers, language } = wanted;
    // An invalid language is left out and does not refuse the request, unlike an invalid number of
    // speakers.
    return this.enqueueReprocessRequest(noteId, {
      redo,
      engineId,
      diarizerId,
      numSpeakers,
      ...(isLanguageChoice(language) && { language }),
    });
  }

  /** Everything again, as it ran last. The pass itself says when it cannot. */
  rebuildMeetingTranscript(noteId: number) {
    if (positiveIdOrNull(noteId) === null) return refuse('invalid-note');
    const obstacle = this.#obstacleOfNote(noteId);
    return obstacle ? refuse(obstacle) : this.enqueueReprocessRequest(noteId, { redo: DEFAULT_REDO });
  }

  /** Kept with the audio until a pass has served it, so a restart runs it too. It replaces one that still waits. */
  enqueueReprocessRequest(noteId: number, request: AcceptedRequest) {
    const { archive, queue, log } = this.#needs;
    const id = `${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`;
    // Storing comes first because the queue holds just the note's id, and the pass reads the
    // request from the archive when it begins. A false answer is reported as missing audio, and
    // nothing is queued.
    if (!archive.setPendingRequest(noteId, { ...request, id, requestedAt: new Date().toISOString() })) {
      return refuse('no-audio');
    }
    const { redo, engineId = null, numSpeakers } = request;
    log('reprocess-requested', { noteId, redo, engineId, numSpeakers });
    queue.queueMeetingReprocess(noteId);
    return { success: true, queued: true } as const;
  }

  #obstacleOfChoices({ redo, engineId, diarizerId, numSpeakers = null }: ReprocessMeetingRequest) {
    const { engines } = this.#needs;
    const unusable =
      whyNot(engineId, () => engines.listEngines(), 'unknown-engine') ??
      whyNot(diarizerId, () => engines.listDiarizers(), 'unknown-diarizer');
    if (unusable) return unusable;
    // Null and undefined both mean that no number was chosen.
    if (numSpeakers !== null && !isSpeakerCount(numSpeakers)) return 'invalid-speaker-count';
    if (!engines.canRunPass()) return 'helper-missing';
    // Missing speaker models matter only when the speakers are to be redone; a request for words
    // alone goes through.
    return redo.speakers && !engines.canTellSpeakers() ? 'speaker-models-missing' : undefined;
  }

  #obstacleOfNote(noteId: number): 'recording' | 'no-audio' | undefined {
    if (this.#needs.isNoteRecording(noteId)) return 'recording';
    // A note without an archive entry and one whose entry has no sessions are treated alike.
    return this.#needs.archive.read(noteId)?.sessions.length ? undefined : 'no-audio';
  }
}
