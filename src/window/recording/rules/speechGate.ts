// Keeps recordings without speech away from transcription. Levels are those of samples between -1 and 1.

const SILENCE_RMS_THRESHOLD = 0.002;
const SPEECH_WINDOW_RMS_THRESHOLD = 0.003;
const SPEECH_WINDOW_PEAK_THRESHOLD = 0.02;
const STRONG_SPEECH_RMS_THRESHOLD = 0.006;

/** What the short windows of one recording have measured. */
export interface LocalSpeechGateState {
  peakRms: number;
  peakAmplitude: number;
  windowCount: number;
  speechWindowCount: number;
  consecutiveSpeechWindows: number;
  maxConsecutiveSpeechWindows: number;
}

export type LocalSpeechGateDecision =
  | { skip: false; reason: 'unavailable' }
  | ({
      skip: boolean;
      reason: 'silence' | 'insufficient_speech' | 'speech_detected';
    } & Omit<LocalSpeechGateState, 'consecutiveSpeechWindows'>);

export const createLocalSpeechGateState = (): LocalSpeechGateState => ({
  peakRms: 0,
  peakAmplitude: 0,
  windowCount: 0,
  speechWindowCount: 0,
  consecutiveSpeechWindows: 0,
  maxConsecutiveSpeechWindows: 0,
});

export function recordLocalSpeechWindow(state: LocalSpeechGateState, rms: number, peak: number): void {
  state.windowCount += 1;
  state.peakRms = Math.max(state.peakRms, rms);
  state.peakAmplitude = Math.max(state.peakAmplitude, peak);
  if (rms < SPEECH_WINDOW_RMS_THRESHOLD || peak < SPEECH_WINDOW_PEAK_THRESHOLD) {
    state.consecutiveSpeechWindows = 0;
    return;
  }
  state.speechWindowCount += 1;
  state.consecutiveSpeechWindows += 1;
  state.maxConsecutiveSpeechWindows = Math.max(
    state.maxConsecutiveSpeechWindows,
    state.consecutiveSpeechWindows,
  );
}

/** A gate that measured nothing lets the recording through. */
export function getLocalSpeechGateDecision(state: LocalSpeechGateState | null): LocalSpeechGateDecision {
  if (!state?.windowCount) return { skip: false, reason: 'unavailable' };
  const { consecutiveSpeechWindows: _run, ...measured } = state;
  if (state.peakRms < SILENCE_RMS_THRESHOLD) return { skip: true, reason: 'silence', ...measured };
  return state.speechWindowCount > 0 || state.peakRms >= STRONG_SPEECH_RMS_THRESHOLD
    ? { skip: false, reason: 'speech_detected', ...measured }
    : { skip: true, reason: 'insufficient_speech', ...measured };
}
