/*
 * Maps the reasons and states reported for a reprocess pass to text keys or finished texts, and
 * decides whether a transcript is shown as locked. Refusals and skipped passes both hand over to
 * coverageReasonKey where the recording itself is at fault, so the same gap reads the same in both
 * places. Reasons that are not known end in a generic text, so a new one still shows something.
 */
import type { MeetingAudioStatus, TranscriptBusyState } from '../../../shared/bridge/meetingRecords.ts';
import type {
  MeetingReprocessStateEvent,
  ReprocessEngine,
} from '../../../shared/bridge/postMeetingRecords.ts';
import { clamp } from '../../../shared/clamp.ts';
import type { Translate } from '../../../shared/translate.ts';
import { reprocessEngineLabel } from './engineChoices.ts';

type Reason = string | null | undefined;

const NO_AUDIO = 'notes.transcript.rebuildSkippedNoAudio';
const RECORDING = 'notes.transcript.rebuildSkippedRecording';

const REFUSAL_KEYS = new Map<Reason, string>([
  ['nothing-to-redo', 'notes.reprocess.refused.nothingToRedo'],
  ['unknown-engine', 'notes.reprocess.refused.unknownEngine'],
  ['unknown-diarizer', 'notes.reprocess.refused.unknownDiarizer'],
  ['helper-missing', 'notes.reprocess.refused.notInstalled'],
  ['engine-missing', 'notes.reprocess.refused.notInstalled'],
  ['not-downloaded', 'notes.reprocess.refused.notDownloaded'],
  ['speaker-models-missing', 'notes.reprocess.refused.speakerModels'],
  ['no-word-timings', 'notes.reprocess.refused.noWordTimings'],
  ['invalid-speaker-count', 'notes.reprocess.refused.speakerCount'],
  ['recording', RECORDING],
  ['no-audio', NO_AUDIO],
]);

const STAGE_KEYS = {
  decoding: 'notes.reprocess.stage.decoding',
  transcribing: 'notes.reprocess.stage.transcribing',
  diarizing: 'notes.reprocess.stage.diarizing',
  aligning: 'notes.reprocess.stage.aligning',
  saving: 'notes.reprocess.stage.saving',
} as const;

export function coverageReasonKey(reason: Reason): string {
  if (reason === 'no-audio') return NO_AUDIO;
  // Matches mic with or without missing- in front, as in missing-mic-track. The \b keeps out
  // longer words such as microphone.
  if (/^(missing-)?mic\b/.test(reason ?? '')) return 'notes.reprocess.coverage.mic';
  if (/^(missing-)?system\b/.test(reason ?? '')) return 'notes.reprocess.coverage.system';
  return 'notes.reprocess.coverage.generic';
}

/**
 * The second argument counts only when the reason is coverage. An undefined reason gets the
 * generic text.
 */
export const reprocessRefusalKey = (reason: Reason, coverage?: Reason): string =>
  reason === 'coverage'
    ? coverageReasonKey(coverage)
    : (REFUSAL_KEYS.get(reason) ?? 'notes.reprocess.refused.generic');

/** Why a pass ended without touching the transcript. */
export function reprocessSkipKey(reason: Reason): string {
  if (!reason) return 'notes.transcript.rebuildSkipped';
  if (reason === 'no-words') return 'notes.transcript.rebuildSkippedNoWords';
  if (reason === 'too-slow') return 'notes.transcript.rebuildSkippedTooSlow';
  // The remaining reasons are read as gaps in the sound: system-hole gives the text for the system
  // track, an unknown one the generic text.
  return reason === 'recording' ? RECORDING : coverageReasonKey(reason);
}

/** The list lets the built-in engine be named after the model that it runs on this machine. */
export function reprocessStageLabel(
  event: MeetingReprocessStateEvent,
  translate: Translate,
  engines: readonly ReprocessEngine[] = [],
): string {
  // The count defaults to 1, so an event without session numbers gets no session part.
  const { state, stage, engineId, sessionIndex, sessionCount: total = 1 } = event;
  if (state === 'queued') return translate('notes.reprocess.stage.queued');
  // Without an engine id the label is null, and the plain text for transcribing is used.
  const model = stage === 'transcribing' && reprocessEngineLabel(engineId, engines);
  const text = model
    ? translate('notes.reprocess.stage.transcribingWith', { model })
    : translate((stage && STAGE_KEYS[stage]) || 'notes.reprocess.stage.running');
  if (total <= 1 || sessionIndex === undefined) return text;
  // The index counts from zero, so 1 of 3 is shown as 2 of 3. The clamp keeps an index of 3 from
  // reading as 4 of 3.
  const index = clamp(sessionIndex + 1, 1, total);
  return `${text} · ${translate('notes.reprocess.stage.session', { index, total })}`;
}

/** Whether the transcript is shown as locked. The latest push knows more than the status that was asked for once. */
export function resolveTranscriptBusyState({
  isRecording,
  event,
  audioStatus,
}: {
  isRecording: boolean;
  event?: Pick<MeetingReprocessStateEvent, 'state' | 'busy'> | null;
  audioStatus?: Pick<MeetingAudioStatus, 'reprocessing' | 'busy'> | null;
}): TranscriptBusyState | null {
  // A running recording outranks both reports, so its transcript is not shown as locked.
  if (isRecording) return null;
  if (event) {
    // Null is an answer here and unlocks; only undefined falls back to the state, where anything
    // but queued or running unlocks too.
    if (event.busy !== undefined) return event.busy;
    return event.state === 'queued' || event.state === 'running' ? event.state : null;
  }
  if (audioStatus?.busy !== undefined) return audioStatus.busy;
  // Reached only without an event. The bare flag does not tell waiting from running, and is shown
  // as queued.
  return audioStatus?.reprocessing ? 'queued' : null;
}

/**
 * Object() turns null and undefined into an empty object, so a missing answer gives false instead
 * of throwing.
 */
export const isTranscriptBusyRefusal = (answer: unknown): boolean =>
  Object(answer).error === 'TRANSCRIPT_BUSY';
