import type { Logger } from '../../../shared/logger.ts';
import type { AudioPlatform } from '../audio/audioPlatform.ts';
import { livePreviewOptions } from '../capture/localEngineAudio.ts';
import { SafeCopy } from '../capture/safeCopy.ts';
import type { Dictation } from '../engine/dictation.ts';
import type { EngineCore, Recorder, RunningRecording, TranscriptionPart } from '../engine/parts.ts';
import type { MicrophoneAccess } from '../microphone/microphoneAccess.ts';
import { discardPreRoll } from '../microphone/preparedMicCapture.ts';
import type { RecordingBridge } from '../recordingBridge.ts';
import type { RecordingSettings } from '../recordingSettings.ts';
import type { PreparedCapture } from '../types.ts';
import { ActiveRecording } from './activeRecording.ts';
import { InputMeter } from './inputMeter.ts';
import type { RecordingHandover } from './recordingHandover.ts';

/** Longer than any gap between key-down and start: what is older was never meant to be dictated. */
const PRE_ROLL_MAX_AGE_MS = 2000;

interface BatchRecorderNeeds {
  core: Pick<EngineCore, 'languageOf'>;
  platform: AudioPlatform;
  bridge: Pick<RecordingBridge, 'keepRecording' | 'releaseRecording'>;
  getSettings: () => RecordingSettings;
  logger: Logger;
  microphone: MicrophoneAccess;
  onRecorderLost(dictation: Dictation): void;
  handover: RecordingHandover;
  transcription: Pick<TranscriptionPart, 'listenAlong'>;
}

/** Records a whole dictation and hands it over once, after the stop. */
export class BatchRecorder implements Recorder {
  readonly #needs: BatchRecorderNeeds;

  constructor(needs: BatchRecorderNeeds) {
    this.#needs = needs;
  }

  async open(dictation: Dictation): Promise<RunningRecording> {
    const { core, microphone, handover, getSettings, transcription } = this.#needs;
    const capture = await microphone.take(dictation.signal);
    const recording = this.#record(capture, dictation);
    recording.hearAlong((missed) => transcription.listenAlong(dictation, missed));
    const spoken = core.languageOf(dictation).getEffectiveSttLanguage();
    capture.livePreview?.begin(livePreviewOptions(getSettings(), spoken, dictation.voiceAgentRequested));
    return {
      stream: capture.stream,
      getLevel: () => recording.meter.getLevel(),
      replaceMicrophone: (replacement) => recording.replaceMicrophone(replacement),
      finish: () => handover.finish(recording, dictation),
      abandon() {
        capture.livePreview?.close();
        void recording.end();
      },
    };
  }

  #record(capture: PreparedCapture, dictation: Dictation): ActiveRecording {
    const { platform, microphone, onRecorderLost } = this.#needs;
    const now = Date.now();
    const keepsPreRoll = capture.recorder?.isRecording && now - capture.startedAt <= PRE_ROLL_MAX_AGE_MS;
    if (!keepsPreRoll) discardPreRoll(capture);
    const startedAt = keepsPreRoll ? capture.startedAt : now;
    const meter = new InputMeter(capture.stream, this.#needs);
    try {
      return new ActiveRecording({
        capture,
        startedAt,
        meter,
        safeCopy: new SafeCopy(this.#needs, startedAt),
        createRecorder: platform.createRecorder,
        releaseMicrophone: (stream) => microphone.streams.release(stream),
        onRecorderLost: () => onRecorderLost(dictation),
      });
    } catch (error) {
      meter.close();
      microphone.disposePreparedCapture(capture);
      throw error;
    }
  }
}
