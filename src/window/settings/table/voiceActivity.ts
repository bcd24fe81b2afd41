import {
  clampVadField,
  DEFAULT_WHISPER_VAD_CONFIG,
  type VadField,
} from '../../../shared/config/whisperVad.ts';
import { flag, realNumber } from './setting.ts';

const tuning = (field: VadField, meaning: string) =>
  realNumber(DEFAULT_WHISPER_VAD_CONFIG[field], meaning, {
    accept: (value) => clampVadField(field, value),
    tell: (service, value) => service.setWhisperVadConfig({ [field]: value }),
  });

export const voiceActivity = {
  dictationSileroEnabled: flag(false, 'Silence is skipped in dictations', {
    tell: (service, dictationSileroEnabled) => service.setWhisperVadConfig({ dictationSileroEnabled }),
  }),
  noteRecordingSileroEnabled: flag(true, 'Silence is skipped in note recordings', {
    tell: (service, noteRecordingSileroEnabled) =>
      service.setWhisperVadConfig({ noteRecordingSileroEnabled }),
  }),
  meetingSileroEnabled: flag(true, 'Silence is skipped in meetings', {
    tell: (service, meetingSileroEnabled) => service.setWhisperVadConfig({ meetingSileroEnabled }),
  }),
  whisperVadThreshold: tuning('threshold', 'Likelihood at which sound counts as speech'),
  whisperVadMinSpeechDurationMs: tuning('minSpeechDurationMs', 'Shorter sounds are no speech'),
  whisperVadMinSilenceDurationMs: tuning('minSilenceDurationMs', 'Shorter gaps do not end speech'),
  whisperVadMaxSpeechDurationS: tuning('maxSpeechDurationS', 'Longer speech is cut'),
  whisperVadSpeechPadMs: tuning('speechPadMs', 'Sound kept before and after speech'),
  whisperVadSamplesOverlap: tuning('samplesOverlap', 'Overlap of neighbouring stretches'),
};
