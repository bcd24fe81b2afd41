import type { dictationMembers, dictationPreviewMembers } from '../../shared/bridge/dictation.ts';
import type { dictationAudioMembers } from '../../shared/bridge/history.ts';
import type { PageBridge } from '../../shared/bridge/member.ts';
import type { textInsertionMembers } from '../../shared/bridge/textInsertion.ts';
import type { ScreenContext } from './types.ts';

type Members = typeof dictationMembers &
  typeof dictationPreviewMembers &
  typeof textInsertionMembers &
  typeof dictationAudioMembers;

/** What the recording engine asks of the service. */
export interface RecordingBridge
  extends Pick<
    PageBridge<Members>,
    | 'captureSelectedText'
    | 'micWarmHoldChanged'
    | 'startDictationPreview'
    | 'sendDictationPreviewAudio'
    | 'stopDictationPreview'
    | 'dismissDictationPreview'
    | 'mergeAudioSegments'
  > {
  captureScreenContext(): Promise<ScreenContext | null>;
  getSystemDefaultMicrophone(options: { refresh: boolean }): Promise<{ name: string }>;
}
