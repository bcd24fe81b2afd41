import { attempt } from '../../../shared/attempt.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import { isEpochStamp, type MeetingTrackKind } from '../../../shared/meetings/transcript/segmentFields.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { normalizeStoredSpeakerCount } from '../../../shared/speakers/speakerCount.ts';
import { computeCentroid } from '../../../shared/speakers/voiceVector.ts';
import { MEETING_STREAM_SAMPLE_RATE } from '../../../shared/speech/audioUtils.ts';
import { withPrivateFolder } from '../../core/processes/safeTempDir.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import { convertRawPcmToWav } from '../diarization/convertRawPcmToWav.ts';
import { type DiarizationManager, wavSeconds } from '../diarization/diarizationManager.ts';
import {
  capSpeakerClusters,
  dropNegligibleClusters,
  renumberSpeakers,
} from '../diarization/diarizationPolicy.ts';
import { isUserAlone, type LiveLine, mergeWithTranscript } from '../diarization/mergeWithTranscript.ts';
import type { SpeakerEmbeddings } from '../embedding/speakerEmbeddings.ts';
import type { LiveSpeakerState } from '../live/liveClusters.ts';
import { noteCalendarContext, type ReadAudioMeta } from '../matching/noteCalendarContext.ts';
import { saveMatch, showMatch } from '../matching/noteSpeakerMatch.ts';
import { matchSpeakerProfiles } from '../matching/speakerProfileMatch.ts';
import type { SpeakerSettings } from '../speakerSettings.ts';
import { segmentsOf, type Transcript } from '../storedTranscript.ts';
import { firstFreeSpeakerNumber } from './firstFreeSpeakerNumber.ts';
import { reconcileLiveSpeakerState } from './reconcileLiveSpeakerState.ts';
import { type MeetingSpeakerConfig, resolveSpeakerExpectation } from './speakerExpectation.ts';

const TURNS_PER_FINGERPRINT = 3;

interface RecordingDiarizationNeeds {
  database: DatabaseManager;
  diarization: Pick<DiarizationManager, 'diarize'>;
  embeddings: Pick<SpeakerEmbeddings, 'isAvailable' | 'extractEmbedding'>;
  settings: Pick<SpeakerSettings, 'speakerConfirmThreshold'>;
  readAudioMeta: ReadAudioMeta;
  logger: Logger;
}

/** What a recording leaves when it stops. */
export interface StoppedRecording<Line extends LiveLine = LiveLine> {
  /** The raw capture of one track. */
  pcmPath: string;
  diarizedSource: MeetingTrackKind;
  /** Epoch milliseconds of its first sample. */
  startedAt?: number | null;
  segments: readonly Line[];
  /** Absent where live identification did not run. */
  liveSpeakerState?: LiveSpeakerState | null;
  speakerConfig?: MeetingSpeakerConfig | null;
  noteId?: number | null;
}

interface DiarizedRecording<Line> {
  /** Each with the time that it came with. */
  segments: Line[];
  /** Null where no fingerprints were taken. */
  speakerEmbeddings: Record<string, number[]> | null;
}

type Fingerprints = Map<string, Float32Array>;

async function findTurns(
  needs: RecordingDiarizationNeeds,
  recording: StoppedRecording,
  note: NoteItem | null,
  wav: string,
) {
  const { numSpeakers, cap } = resolveSpeakerExpectation({
    config: recording.speakerConfig ?? null,
    ownCount: normalizeStoredSpeakerCount(note?.expected_speaker_count),
    diarizedSource: recording.diarizedSource,
  });
  const turns = await needs.diarization.diarize(wav, { numSpeakers });
  return capSpeakerClusters(numSpeakers > 0 ? turns : dropNegligibleClusters(turns), cap);
}

function originOf({ startedAt, segments, diarizedSource }: StoppedRecording): number {
  return (
    startedAt ||
    (segments.find(({ source }) => source === diarizedSource)?.timestamp ?? segments[0]?.timestamp ?? 0)
  );
}

/** Seconds serve only to meet the diarizer's turns: in a resumed note they would mix the recordings up. */
async function labelLines<Line extends LiveLine>(
  recording: StoppedRecording<Line>,
  turns: readonly DiarizationSegment[],
  firstNumber: number,
): Promise<Line[]> {
  const origin = originOf(recording);
  const inSeconds = (stamp?: number) =>
    stamp !== undefined && isEpochStamp(origin) ? (stamp - origin) / 1000 : stamp;
  const timed = recording.segments.map((line) => ({
    ...line,
    timestamp: inSeconds(line.timestamp),
    original: line,
  }));
  const { diarizedSource } = recording;
  const labelled = await mergeWithTranscript(timed, turns, { diarizedSource, firstNumber });
  return labelled.map(({ original, ...line }) => ({ ...original, ...line, timestamp: original.timestamp }));
}

/** Those taken before a failure are kept. */
async function takeFingerprints(
  needs: RecordingDiarizationNeeds,
  wav: string,
  turns: readonly DiarizationSegment[],
) {
  const fingerprints: Fingerprints = new Map();
  try {
    for (const speaker of new Set(turns.map((turn) => turn.speaker))) {
      const longest = turns
        .filter((turn) => turn.speaker === speaker)
        .sort((a, b) => b.end - b.start - (a.end - a.start));
      const vectors: Float32Array[] = [];
      for (const { start, end } of longest.slice(0, TURNS_PER_FINGERPRINT)) {
        const vector = await needs.embeddings.extractEmbedding(wav, start, end);
        if (vector) vectors.push(vector);
      }
      if (vectors.length > 0) fingerprints.set(speaker, computeCentroid(vectors));
    }
  } catch (error) {
    needs.logger.debug('Speaker embedding extraction skipped', { error: messageOf(error) }, 'speaker');
  }
  return fingerprints;
}

function nameFromProfiles(
  needs: RecordingDiarizationNeeds,
  note: NoteItem | null,
  voices: Fingerprints,
  lines: Transcript,
) {
  const { database, settings, readAudioMeta, logger } = needs;
  try {
    const unnamed = [...voices]
      .filter(([speaker]) => !segmentsOf(lines, speaker).some(({ speakerName }) => speakerName))
      .map(([speaker_id, embedding]) => ({ speaker_id, embedding }));
    const matches = matchSpeakerProfiles(unnamed, database.speakers.getSpeakerProfiles(true), {
      ...attempt(
        () => note && noteCalendarContext(database, note, { readAudioMeta, endedAt: Date.now() }),
        null,
      ),
      confirmAt: settings.speakerConfirmThreshold,
      rejections: database.speakerCorrections.getSpeakerProfileRejections(),
    });
    for (const match of matches) {
      if (match.confirmed && note) saveMatch(database, note.id, match);
      showMatch(lines, match);
    }
  } catch (error) {
    logger.debug('Auto speaker recognition skipped', { error: messageOf(error) }, 'speaker');
  }
}

/** Tells the speakers of a recording apart, and names those whose voice is known. */
export function diarizeRecording<Line extends LiveLine>(
  needs: RecordingDiarizationNeeds,
  recording: StoppedRecording<Line>,
): Promise<DiarizedRecording<Line>> {
  const { database, embeddings } = needs;
  const { pcmPath, diarizedSource, liveSpeakerState, noteId = null } = recording;
  const readNote = () => (noteId === null ? null : attempt(() => database.notes.getNote(noteId), null));
  return withPrivateFolder('diarize', async (folder) => {
    const wav = await convertRawPcmToWav(pcmPath, MEETING_STREAM_SAMPLE_RATE, folder);
    needs.logger.debug('Raw PCM converted to WAV for diarization', { seconds: wavSeconds(wav) });
    const turns = await findTurns(needs, recording, readNote(), wav);
    const began = recording.segments.reduce(
      (at, { timestamp = at }) => Math.min(at, timestamp),
      originOf(recording),
    );
    const firstNumber = firstFreeSpeakerNumber(database, noteId, began);
    const segments = await labelLines(recording, turns, firstNumber);
    if (isUserAlone(turns, diarizedSource) || !embeddings.isAvailable())
      return { segments, speakerEmbeddings: null };

    const fingerprints = await takeFingerprints(needs, wav, renumberSpeakers(turns, firstNumber));
    const carried = database.operation('Error carrying live speakers over', () =>
      reconcileLiveSpeakerState(database.speakers, liveSpeakerState ?? {}, fingerprints, segments),
    );
    nameFromProfiles(
      needs,
      readNote(),
      new Map([...fingerprints].filter(([id]) => !carried.has(id))),
      segments,
    );
    return {
      segments,
      speakerEmbeddings: Object.fromEntries([...fingerprints].map(([id, voice]) => [id, [...voice]])),
    };
  });
}
