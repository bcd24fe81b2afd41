import { useEffect, useRef, useState } from 'react';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { getSettings, i18n } from '../../settings/index.ts';
import { browserAudio } from '../audio/audioPlatform.ts';
import { DictationCues } from '../audio/dictationCues.ts';
import type { DictationKind } from '../engine/dictation.ts';
import { createRecordingEngine } from './createRecordingEngine.ts';
import { atRest, DictationSession, type DictationState } from './dictationSession.ts';
import type { SessionOptions } from './sessionOptions.ts';

/** The window's dictation: what it does now, and what can be done with it. */
export interface AudioRecording extends DictationState {
  startRecording(kind?: DictationKind): Promise<boolean>;
  stopRecording(): boolean;
  cancelRecording(): boolean;
  cancelProcessing(which?: 'all' | 'last'): boolean;
  toggleListening(kind?: DictationKind): Promise<void>;
  /** From 0 for silence to about 1; null while nothing records. */
  getAudioLevel(): number | null;
}

/** For the pill's window alone: no other one records. New options never disturb a running dictation. */
export function useAudioRecording(options: SessionOptions): AudioRecording {
  const latest = useRef(options);
  latest.current = options;
  const session = useRef<DictationSession>(null);
  const [state, show] = useState(atRest);
  const [operations] = useState(() => ({
    startRecording: async (kind?: DictationKind) => session.current?.performStartRecording(kind) ?? false,
    stopRecording: () => session.current?.performStopRecording() ?? false,
    cancelRecording: () => session.current?.cancelRecording() ?? false,
    cancelProcessing: (which?: 'all' | 'last') => session.current?.cancelProcessing(which) ?? false,
    toggleListening: async (kind?: DictationKind) => session.current?.handleToggle(kind),
    getAudioLevel: () => session.current?.getAudioLevel() ?? null,
  }));

  useEffect(() => {
    const running = new DictationSession({
      engine: createRecordingEngine(),
      bridge,
      show,
      getSettings,
      getOptions: () => latest.current,
      cues: new DictationCues({
        platform: browserAudio,
        areEnabled: () => getSettings().audioCuesEnabled,
        logger,
      }),
      translate: i18n.t,
      logger,
    });
    session.current = running;
    return () => running.close();
  }, []);

  return { ...state, ...operations };
}
