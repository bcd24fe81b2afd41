/*
 * Ties one recorder to a React component for the component's whole life. The recorder writes its
 * status into component state, while texts and errors go to the owner given at the latest render.
 * When `place` changes or the component unmounts, the effect's cleanup calls `leave`.
 */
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
import { VoiceDraftRecorder, type VoiceDraftStatus } from './voiceDraftRecorder.ts';

/** A draft is heard by whatever hears the dictations. */
const configOf = (settings: SettingsState) => transcriptionConfigOf(settings, 'dictation');

/**
 * Local Whisper answers false before any route is resolved. Otherwise just this one error code
 * counts, and other route errors give false too.
 */
function onlyStreams(settings: SettingsState): boolean {
  const config = configOf(settings);
  if (config.useLocalWhisper) return false;
  const route = resolveFileTranscriptionRoute(config);
  return route.transport === 'error' && route.code === 'STREAMING_ONLY_PROVIDER';
}

/** What is spoken belongs to the `place` where that was begun. A look elsewhere ends it there. */
export function useVoiceDraftRecorder(
  place: string,
  owner: { onTranscript(text: string, place: string): void; onError(message: string): void },
) {
  const latest = useRef(owner);
  // Written at each render, so a result that comes long after the click reaches the current
  // callbacks and not those of an older render.
  latest.current = owner;
  const [status, show] = useState<VoiceDraftStatus>('idle');
  const [recorder] = useState(
    () =>
      new VoiceDraftRecorder({
        audio: browserAudio,
        bridge,
        openMicrophone: openPreferredMicrophone,
        // The settings are read when the transcription begins, so a change made while speaking
        // still counts.
        transcribe: (path) => transcribeAudioFileWithSettings(path, configOf(getSettings())),
        show,
        onError: (message) => latest.current.onError(message),
      }),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: another place is another conversation
  useEffect(() => recorder.leave, [recorder, place]);
  const { stop, cancel, readLevel } = recorder;
  return {
    status,
    // The closure keeps the `place` of the render that began the draft, so a late text still names
    // it.
    start: () => recorder.start((text) => latest.current.onTranscript(text, place)),
    stop,
    cancel,
    readLevel,
    streamingOnlyProvider: useSettingsStore(onlyStreams),
  };
}
