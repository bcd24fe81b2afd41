import type { Bridge } from '../../shared/bridge/index.ts';

/** What the recording engine asks of the service. */
export type RecordingBridge = Pick<
  Bridge,
  | 'captureScreenContext'
  | 'captureSelectedText'
  | 'micWarmHoldChanged'
  | 'isScreenReaderOn'
  | 'getSystemDefaultMicrophone'
  | 'startDictationPreview'
  | 'sendDictationPreviewAudio'
  | 'stopDictationPreview'
  | 'dismissDictationPreview'
  | 'mergeAudioSegments'
  | 'keepRecording'
  | 'releaseRecording'
>;
