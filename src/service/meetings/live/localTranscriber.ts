import { singleFlight } from '../../../shared/async/singleFlight.ts';
import type { MeetingTrackKind, MeetingTranscriptionOptions } from '../../../shared/bridge/meetingRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import {
  computePcm16Rms,
  downsample24kTo16k,
  MEETING_BYTES_PER_SECOND,
  MEETING_MIC_ACTIVITY_RMS,
  MEETING_SYSTEM_ACTIVITY_RMS,
  pcm16ToWav,
} from '../../../shared/speech/audioUtils.ts';
import type { ParakeetManager } from '../../speech/sherpa/parakeetManager.ts';
import type { VoiceActivitySettings } from '../../speech/voiceActivitySettings.ts';
import type { WhisperManager } from '../../speech/whisper/whisperManager.ts';
import { computeChunkStats, resolveMicChunkAction } from '../sound/meetingMicGate.ts';
import { showsEcho } from '../sound/meetingMicHoldback.ts';
import type { EchoEvidence } from './echoControl.ts';
import type { LiveTranscript } from './liveTranscript.ts';
import type { MeetingChunk, MeetingTranscriber, PushToOwner } from './records.ts';

export interface LocalSpeech {
  whisper: Pick<WhisperManager, 'transcribeLocalWhisper'>;
  parakeet: Pick<ParakeetManager, 'transcribeLocalParakeet'>;
  voiceActivity: Pick<VoiceActivitySettings, 'optionsFor'>;
}

interface LocalTranscriberNeeds {
  options: MeetingTranscriptionOptions;
  speech: LocalSpeech;
  transcript: LiveTranscript;
  echo: EchoEvidence;
  push: PushToOwner;
  logger: Logger;
}

/** The sound of one source since its last pass. Times are epoch milliseconds. */
type Batch = Array<{ bytes: Uint8Array; at: number; isSpeech: boolean; mayBeEcho: boolean }>;

const LOCAL_MEETING_CHUNK_INTERVAL_MS = 5000;
/** The next pass may still bring the system's text for words that lay across two batches. */
const LOCAL_RISKY_MIC_SEGMENT_HOLDBACK_MS = LOCAL_MEETING_CHUNK_INTERVAL_MS + 1000;
/** Less than this is a click or a cough. */
const SHORTEST_WORD_BYTES = MEETING_BYTES_PER_SECOND * 0.3;
const ACTIVITY_RMS = { mic: MEETING_MIC_ACTIVITY_RMS, system: MEETING_SYSTEM_ACTIVITY_RMS };

/** A line stands where its speech began: the speakers and the player are found by that time. */
const speechStartOf = (batch: Batch) => (batch.find(({ isSpeech }) => isSpeech) ?? batch[0])?.at;
const speechBytesOf = (batch: Batch): number =>
  batch.reduce((sum, { isSpeech, bytes }) => sum + (isSpeech ? bytes.byteLength : 0), 0);

/** A quiet batch is judged by all its sound, any other by what was said. */
function mayBeEcho(batch: Batch): boolean {
  const speech = batch.filter(({ isSpeech }) => isSpeech);
  return (speech.length > 0 ? speech : batch).some((chunk) => chunk.mayBeEcho);
}

/** Hands what has been heard to a local speech server every few seconds. A slow server makes the batches longer. */
export class LocalTranscriber implements MeetingTranscriber {
  readonly needsSteadySound = false;
  readonly #needs: LocalTranscriberNeeds;
  readonly #abandoned = new AbortController();
  #batches: Record<MeetingTrackKind, Batch> = { system: [], mic: [] };
  #lastError: string | null = null;
  #timer: NodeJS.Timeout | undefined;

  constructor(needs: LocalTranscriberNeeds) {
    this.#needs = needs;
  }

  async start(): Promise<void> {
    this.#timer = setInterval(this.#transcribeAllLocalBuffers, LOCAL_MEETING_CHUNK_INTERVAL_MS);
  }

  take(source: MeetingTrackKind, { bytes, synthetic, capturedAt }: MeetingChunk): void {
    if (synthetic) return;
    const at = Math.round(capturedAt ?? Date.now() - (bytes.byteLength / MEETING_BYTES_PER_SECOND) * 1000);
    this.#batches[source].push({
      bytes,
      at,
      isSpeech: computePcm16Rms(bytes) >= ACTIVITY_RMS[source],
      mayBeEcho: source === 'mic' && this.#needs.echo.mayHearEcho(at),
    });
  }

  async dropSystem(): Promise<void> {}

  /** All its text has gone into the transcript, so it has none to add. */
  async finish(): Promise<string> {
    clearInterval(this.#timer);
    // The first call may only join a pass that began before the last words.
    await this.#transcribeAllLocalBuffers();
    await this.#transcribeAllLocalBuffers();
    return '';
  }

  async abandon(): Promise<void> {
    clearInterval(this.#timer);
    this.#abandoned.abort();
  }

  /**
   * Both batches are cut and judged at one moment, as the evidence of an echo fades while a server works. The
   * system's text comes first: the microphone's is compared with it.
   */
  readonly #transcribeAllLocalBuffers = singleFlight(async () => {
    const { transcript, echo } = this.#needs;
    const { system, mic } = this.#batches;
    this.#batches = { system: [], mic: [] };
    const own = mic.filter((chunk) => !chunk.mayBeEcho);
    const [systemWav, micWav, ownWav] = [
      this.#toWav('system', system),
      this.#toWav('mic', mic),
      speechBytesOf(own) >= SHORTEST_WORD_BYTES ? this.#toWav('mic', own) : null,
    ];
    // What was said while the others were silent is no echo, whatever they said before and after.
    const verdict = mayBeEcho(mic) ? echo.judgeMicLine(mic[0]?.at) : undefined;
    const systemLine = await this.#hear('system', system, systemWav);
    if (systemLine) transcript.addSystemFinal(systemLine);
    const line = verdict?.suppress ? null : await this.#hear('mic', mic, micWav);
    // One batch can hold the others' question and the user's answer, which must not go with its echo.
    const ownLine = showsEcho(verdict) ? await this.#hear('mic', own, ownWav) : null;
    if (line) transcript.addMicFinal({ ...line, own: ownLine }, verdict, LOCAL_RISKY_MIC_SEGMENT_HOLDBACK_MS);
    else if (ownLine) transcript.addMicFinal(ownLine, undefined, LOCAL_RISKY_MIC_SEGMENT_HOLDBACK_MS);
  });

  async #hear(source: MeetingTrackKind, batch: Batch, wav: Uint8Array | null) {
    const text = wav && (await this.#transcribe(source, wav));
    return text ? { text, timestamp: speechStartOf(batch) } : null;
  }

  /** Null where nobody spoke: servers invent text for silence. */
  #toWav(source: MeetingTrackKind, batch: Batch): Uint8Array | null {
    if (batch.length === 0) return null;
    const pcm = downsample24kTo16k(Buffer.concat(batch.map(({ bytes }) => bytes)));
    const stats = computeChunkStats(pcm);
    const isSystemSpeaking = () => mayBeEcho(batch);
    const verdict = resolveMicChunkAction({ ...stats, mode: 'local', source, isSystemSpeaking });
    if (verdict.action === 'send') return pcm.byteLength > 0 ? pcm16ToWav(pcm) : null;
    const message =
      verdict.reason === 'silence' ? 'Skipping silent meeting chunk' : 'Skipping system-dominant mic chunk';
    this.#needs.logger.debug(message, { source, ...stats }, 'meeting');
    return null;
  }

  async #transcribe(source: MeetingTrackKind, wav: Uint8Array): Promise<string | null> {
    try {
      const answer = await this.#askServer(wav);
      this.#lastError = null;
      return (answer.success && answer.text?.trim()) || null;
    } catch (failure) {
      if (this.#abandoned.signal.aborted) return null;
      const error = messageOf(failure);
      this.#needs.logger.error('Local meeting transcription chunk failed', { source, error });
      // Without its model a server fails every few seconds, for the whole meeting.
      if (error !== this.#lastError) this.#needs.push('onMeetingTranscriptionError', error);
      this.#lastError = error;
      return null;
    }
  }

  #askServer(wav: Uint8Array) {
    const { localProvider, localModel: model, language } = this.#needs.options;
    const { whisper, parakeet, voiceActivity } = this.#needs.speech;
    const common = { model, language, signal: this.#abandoned.signal };
    if (localProvider === 'nvidia' || localProvider === 'cohere')
      return parakeet.transcribeLocalParakeet(wav, common);
    // Raised thresholds make the server decode a batch several times over, which it cannot afford on this steady load.
    const options = { ...common, ...voiceActivity.optionsFor('meeting'), skipDecoderThresholds: true };
    return whisper.transcribeLocalWhisper(wav, options);
  }
}
