import { flag, realNumber } from './setting.ts';

export const voiceActivity = {
  dictationSileroEnabled: flag(false, 'Silence is skipped in dictations'),
  noteRecordingSileroEnabled: flag(true, 'Silence is skipped in note recordings'),
  meetingSileroEnabled: flag(true, 'Silence is skipped in meetings'),
  whisperVadThreshold: realNumber(0.5, 'Likelihood at which sound counts as speech'),
  whisperVadMinSpeechDurationMs: realNumber(250, 'Shorter sounds are no speech'),
  whisperVadMinSilenceDurationMs: realNumber(200, 'Shorter gaps do not end speech'),
  whisperVadMaxSpeechDurationS: realNumber(30, 'Longer speech is cut'),
  whisperVadSpeechPadMs: realNumber(100, 'Sound kept before and after speech'),
  whisperVadSamplesOverlap: realNumber(0.5, 'Overlap of neighbouring stretches'),
};
