const RECORDING_PROBLEMS = [
  'startFailed',
  'microphoneOnly',
  'systemAudioOnly',
  'noSound',
  'noSoundOnDevice',
  'soundNotSaved',
  'transcriptNotSaved',
] as const;

/** An error of a meeting's recording that the window puts into words. Any other error is shown as it came. */
export type RecordingProblem = (typeof RECORDING_PROBLEMS)[number];

export const isRecordingProblem = (code: string): code is RecordingProblem =>
  RECORDING_PROBLEMS.some((known) => known === code);
