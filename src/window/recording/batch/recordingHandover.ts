/*
 * Turns an ended recording into one audio blob with its facts, then either has it transcribed or
 * stores it as discarded. Gathering starts once, when `finish` is called, and the two returned
 * actions await that same promise, so a recording can be set aside first and still be transcribed
 * later. Audio that the rules find unusable goes neither to transcription nor to the history.
 */
import type { Logger } from '../../../shared/logger.ts';
import { mergeRecordedSegments } from '../capture/mergeRecordedSegments.ts';
import type { Dictation } from '../engine/dictation.ts';
import type { EngineCore, FinishedRecording, HistoryPart, TranscriptionPart } from '../engine/parts.ts';
import type { RecordingBridge } from '../recordingBridge.ts';
import type { RecordingSettings } from '../recordingSettings.ts';
import { evaluateFinishedRecording, getLargestRecordedSegment } from '../rules/finishedRecording.ts';
import type { BatchRecording } from '../types.ts';
import type { ActiveRecording } from './activeRecording.ts';

interface RecordingHandoverNeeds {
  core: Pick<EngineCore, 'state' | 'work'>;
  getSettings: () => RecordingSettings;
  bridge: Pick<RecordingBridge, 'mergeAudioSegments'>;
  logger: Logger;
  transcription: Pick<TranscriptionPart, 'processAudio'>;
  history: Pick<HistoryPart, 'saveDiscardedTranscription'>;
}

/** Takes a recording that ends and gives its audio to transcription. */
export class RecordingHandover {
  readonly #needs: RecordingHandoverNeeds;

  constructor(needs: RecordingHandoverNeeds) {
    this.#needs = needs;
  }

  /** Its pieces are gathered at once, whatever is still worked on before it. */
  finish(recording: ActiveRecording, dictation: Dictation): FinishedRecording {
    const { core, transcription, history } = this.#needs;
    const gathering = this.#gather(recording, dictation);
    return {
      makeText: async () => {
        const finished = await gathering;
        if (this.#isWorthTranscribing(finished.audio, recording))
          return transcription.processAudio(finished, dictation);
        // Order matters here: the dictation is settled before the callback, so listeners see the
        // engine idle before the empty text arrives.
        finished.release?.();
        core.work.settle(dictation);
        if (!dictation.isCancelled)
          core.state.callbacks.onTranscriptionComplete?.({ success: true, text: '' }, dictation);
      },
      setAside: async () => {
        const finished = await gathering;
        if (this.#isWorthTranscribing(finished.audio, recording))
          await history.saveDiscardedTranscription(finished);
      },
    };
  }

  async #gather(recording: ActiveRecording, dictation: Dictation): Promise<BatchRecording> {
    const { livePreview, startedAt, safeCopy } = recording;
    // Taken before the first await, so the length ends at the stop and not when the pieces are
    // joined. A start at 1,000,000 ms and a stop at 1,003,000 ms give 3 seconds.
    const facts = {
      durationSeconds: (Date.now() - startedAt) / 1000,
      analyticsOccurredAt: new Date(startedAt).toISOString(),
      routeKind: dictation.routeKind,
      release: safeCopy.release,
    };
    const ended = recording.end();
    // Called before the recorder's end is awaited, so both wind down side by side. The segments
    // are read only after that end, since the last one may still be arriving.
    const committed = livePreview?.end({ showCleanup: this.#willBeRefined(dictation) });
    await ended;
    const { audio, salvaged } = await this.#join(recording.segments);
    const { length: segmentsCount } = recording.segments;
    this.#needs.logger.info('Recording stopped', { blobSize: audio?.size ?? 0, segmentsCount }, 'audio');
    const finished: BatchRecording = { ...facts, audio: audio ?? new Blob([], { type: 'audio/webm' }) };
    // Waits for the preview's answer only if its text can become the transcript; otherwise a slow
    // preview would delay the result for nothing.
    const streamedText = livePreview?.commitsText ? await committed : null;
    if (typeof streamedText === 'string') finished.streamedText = streamedText;
    const wav = await recording.wav();
    if (wav) finished.rawWav = wav;
    if (recording.early) finished.early = recording.early;
    if (salvaged) {
      finished.salvagedRecording = true;
      // The next start can still join what lies on the disk, where the user wants it
      finished.release = () => dictation.isCancelled && safeCopy.release();
    }
    if (recording.speechGate) finished.speechGate = recording.speechGate;
    return finished;
  }

  /**
   * Tells the preview whether to show a cleanup step. A translation counts only when this
   * dictation asked for it and the setting is on.
   */
  #willBeRefined({ translationRequested }: Dictation): boolean {
    const { useCleanupModel, useDictationAgent, useDictationTranslation } = this.#needs.getSettings();
    return useCleanupModel || useDictationAgent || (translationRequested && useDictationTranslation);
  }

  async #join(segments: readonly Blob[]): Promise<{ audio: Blob | null; salvaged: boolean }> {
    const { bridge, logger } = this.#needs;
    try {
      return { audio: await mergeRecordedSegments(segments, bridge), salvaged: false };
    } catch (error) {
      logger.error('Failed to assemble recovered recording', { error: String(error) }, 'audio');
      // A failed join doesn't lose the dictation: its largest piece stands in for the whole. With
      // no piece to fall back on, the audio is null and `salvaged` stays false.
      const audio = getLargestRecordedSegment(segments);
      return { audio, salvaged: audio !== null };
    }
  }

  #isWorthTranscribing(audio: Blob, { segments }: ActiveRecording): boolean {
    const { logger } = this.#needs;
    const facts = { blobSize: audio.size, receivedAudioData: segments.length > 0 };
    const { usable, reason } = evaluateFinishedRecording(facts);
    if (!usable)
      logger.info('Dropping degenerate recording before transcription', { ...facts, reason }, 'audio');
    return usable;
  }
}
