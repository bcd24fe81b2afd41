import { messageOf } from '../../../shared/messageOf.ts';
import { computePcm16Rms } from '../../../shared/speech/audioUtils.ts';
import type { AudioPlatform } from '../audio/audioPlatform.ts';
import { PcmCapture } from '../audio/pcmCapture.ts';
import type { PcmWorklet } from '../audio/pcmWorklet.ts';
import { SegmentRecorder } from '../audio/segmentRecorder.ts';
import { mergeRecordedSegments } from '../capture/mergeRecordedSegments.ts';
import { SafeCopy, type SafeCopyNeeds } from '../capture/safeCopy.ts';
import type { MicrophoneAccess } from '../microphone/microphoneAccess.ts';
import { discardPreRoll } from '../microphone/preparedMicCapture.ts';
import type { RecordingBridge } from '../recordingBridge.ts';
import { getLargestRecordedSegment } from '../rules/finishedRecording.ts';
import type { DictationRecording, RouteKind } from '../types.ts';

export interface StreamedAudioNeeds extends SafeCopyNeeds {
  platform: AudioPlatform;
  worklet: Pick<PcmWorklet, 'getWorkletBlobUrl'>;
  microphone: Pick<MicrophoneAccess, 'take' | 'streams'>;
  bridge: SafeCopyNeeds['bridge'] & Pick<RecordingBridge, 'mergeAudioSegments'>;
}

interface StreamedRecording {
  durationSeconds: number;
  /** Null when nothing could be recorded. */
  recording: DictationRecording | null;
}

/** The microphone of a streamed dictation: frames for the provider, and beside them a recording for the history. */
export class StreamedAudio {
  /** Of the latest frame, from 0 to about 1. */
  level: number | null = null;
  readonly #needs: StreamedAudioNeeds;
  readonly #frames: PcmCapture;
  /** One for each microphone that was used. */
  readonly #recorders: SegmentRecorder[] = [];
  #stream: MediaStream | null = null;
  #safeCopy: SafeCopy | undefined;
  #startedAt = Date.now();
  #ending: Promise<StreamedRecording> | undefined;

  /** Made before the microphone opens, so that the graph is ready for its first sound. */
  constructor(onFrame: (frame: Uint8Array) => void, needs: StreamedAudioNeeds) {
    this.#needs = needs;
    this.#frames = new PcmCapture({
      platform: needs.platform,
      workletUrl: needs.worklet.getWorkletBlobUrl(),
      onFrame: (samples) => {
        const frame = new Uint8Array(samples);
        this.level = computePcm16Rms(frame);
        onFrame(frame);
      },
    });
  }

  async open(signal: AbortSignal): Promise<MediaStream> {
    const capture = await this.#needs.microphone.take(signal);
    discardPreRoll(capture);
    capture.livePreview?.close();
    this.#startedAt = Date.now();
    this.#safeCopy = new SafeCopy(this.#needs, this.#startedAt);
    this.#listenTo(capture.stream);
    if (!(await this.#frames.ready)) throw new Error('Streaming audio pipeline is unavailable');
    signal.throwIfAborted();
    return capture.stream;
  }

  replaceMic(replacement: MediaStream): void {
    const previous = this.#stream;
    if (!previous) throw new Error('Streaming stopped during microphone recovery');
    this.#recorders.at(-1)?.stop();
    this.#listenTo(replacement);
    this.#needs.microphone.streams.release(previous);
  }

  /** Listens no longer, and settles once the last frame has been handed over. A second call joins the first. */
  end(routeKind: RouteKind): Promise<StreamedRecording> {
    this.#ending ??= this.#end(routeKind);
    return this.#ending;
  }

  async #end(routeKind: RouteKind): Promise<StreamedRecording> {
    const { bridge, logger } = this.#needs;
    const durationSeconds = (Date.now() - this.#startedAt) / 1000;
    const flushed = this.#frames.flush();
    this.#closeMicrophone();
    const segments = await Promise.all(this.#recorders.map(({ finished }) => finished));
    await flushed;
    this.#frames.close();
    const audio = await mergeRecordedSegments(segments, bridge).catch((error) => {
      logger.warn('Failed to merge streaming fallback audio', { error: messageOf(error) }, 'streaming');
      return getLargestRecordedSegment(segments);
    });
    if (!audio) this.forget();
    const facts = {
      durationSeconds,
      routeKind,
      analyticsOccurredAt: new Date(this.#startedAt).toISOString(),
    };
    return { durationSeconds, recording: audio && { audio, ...facts, release: () => this.forget() } };
  }

  /** The copy on the disk stays until it is forgotten. */
  close(): void {
    this.#closeMicrophone();
    this.#frames.close();
  }

  forget(): void {
    this.#safeCopy?.release();
  }

  #listenTo(stream: MediaStream): void {
    const { platform, logger } = this.#needs;
    this.#stream = stream;
    this.#frames.attach(stream);
    try {
      const recorder = new SegmentRecorder(platform.createRecorder(stream));
      this.#recorders.push(recorder);
      this.#safeCopy?.follow(recorder);
    } catch (error) {
      logger.debug('Fallback recorder failed to start', { error: messageOf(error) }, 'streaming');
    }
  }

  #closeMicrophone(): void {
    this.#recorders.at(-1)?.stop();
    if (this.#stream) this.#needs.microphone.streams.release(this.#stream);
    this.#stream = null;
    this.level = null;
  }
}
