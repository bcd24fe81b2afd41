import { useEffect, useRef, useState } from 'react';
import { bridge } from '../../bridge/index.ts';
import { getSettings, type SettingsState, useSettingsStore } from '../../settings/index.ts';
import {
  resolveFileTranscriptionRoute,
  transcribeAudioFileWithSettings,
  transcriptionConfigOf,
} from '../../speech/transcribeAudioFile.ts';
import { browserAudio } from '../audio/audioPlatform.ts';
import { openPreferredMicrophone } from '../microphone/openPreferredMicrophone.ts';
import { type VoiceDraftNeeds, VoiceDraftRecorder, type VoiceDraftStatus } from './voiceDraftRecorder.ts';

/** A draft is heard by whatever hears the dictations. */
const configOf = (settings: SettingsState) => transcriptionConfigOf(settings, 'dictation');

function onlyStreams(settings: SettingsState): boolean {
  const config = configOf(settings);
  if (config.useLocalWhisper) return false;
  const route = resolveFileTranscriptionRoute(config);
  return route.transport === 'error' && route.code === 'STREAMING_ONLY_PROVIDER';
}

export function useVoiceDraftRecorder(owner: Pick<VoiceDraftNeeds, 'onTranscript' | 'onError'>) {
  const latest = useRef(owner);
  latest.current = owner;
  const [status, show] = useState<VoiceDraftStatus>('idle');
  const [{ start, stop, cancel, readLevel }] = useState(
    () =>
      new VoiceDraftRecorder({
        audio: browserAudio,
        bridge,
        openMicrophone: openPreferredMicrophone,
        transcribe: (path) => transcribeAudioFileWithSettings(path, configOf(getSettings())),
        show,
        onTranscript: (text) => latest.current.onTranscript(text),
        onError: (message) => latest.current.onError(message),
      }),
  );
  useEffect(() => cancel, [cancel]);
  return { status, start, stop, cancel, readLevel, streamingOnlyProvider: useSettingsStore(onlyStreams) };
}
