/*
 * Runs dictation for the pill: an AudioManager records, localWhisper turns the recording into
 * text, and the result is pasted. The hook makes the engine in an effect and keeps it in a ref,
 * mirrors its state into React and reports the lifecycle to the service. Pushes and the returned
 * functions act on that same engine. A new onToggle rebuilds the engine and cleans up the old one,
 * so callers should pass a stable function.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { AudioManager } from '../../recording/engine/audioManager.ts';
import type { EngineCore, TranscriptionPart } from '../../recording/engine/parts.ts';
import { canStartDictation } from '../../recording/rules/dictationReadiness.ts';
import type { MicCaptureStatus } from '../../recording/types.ts';
import { getSettings, useSettingsStore } from '../../settings/index.ts';
import * as textRules from '../../text/index.ts';

/** Sends each recording to the local whisper server. */
const localWhisper = ({ state, pipelines, language }: EngineCore): TranscriptionPart => ({
  // A request already sent is not stopped; whether its answer still counts is decided by settle
  // below.
  abort: () => undefined,
  async processAudio(recording, _metadata, pipeline) {
    try {
      const audio = new Uint8Array(await recording.arrayBuffer());
      // Read for each recording, so a model changed in the settings applies to the next one.
      const { whisperModel: model } = getSettings();
      const spoken = language.getEffectiveSttLanguage();
      const answer = await bridge.transcribeLocalWhisper(audio, { model, language: spoken });
      // Done before settling, so a pipeline that ended during this wait is noticed too. A failed
      // answer without text passes through as an empty string.
      const text = await language.processTranscription(answer.text ?? '', 'local');
      // False means that this pipeline no longer counts, and its text must not be pasted.
      if (!pipelines.settle(pipeline)) return;
      if (answer.success) state.callbacks.onTranscriptionComplete?.({ success: true, text });
      else state.callbacks.onError?.({ title: 'Transcription failed', description: answer.error ?? '' });
    } catch (error) {
      pipelines.settle(pipeline);
      state.callbacks.onError?.({ title: 'Transcription failed', description: String(error) });
    }
  },
});

const createEngine = () =>
  new AudioManager({
    settings: {
      get: getSettings,
      subscribe: (listener) => useSettingsStore.subscribe(listener),
    },
    bridge,
    logger,
    textRules,
    // The transcript goes on as it was heard, without a rewriting step.
    refineTranscript: async (transcript) => transcript,
    // Names no device, in keeping with the next line: recording follows the system's default
    // microphone.
    resolveMicrophone: async () => ({ mode: 'system', status: 'default', device: null }),
    followsSystemDefaultMic: () => true,
    // Only pasting reaches the bridge; the other methods keep nothing.
    createHistory: () => ({
      safePaste: async (text, options) => (await bridge.pasteText(text, options)).pasted,
      saveTranscription: async () => true,
      saveFailedTranscription: async () => undefined,
      saveDiscardedTranscription: async () => undefined,
      reportDictationCompleted: () => undefined,
    }),
    createTranscription: localWhisper,
  });

export interface DictationSession {
  isRecording: boolean;
  isProcessing: boolean;
  isAssistantVoice: boolean;
  isPreparing: boolean;
  isStopping: boolean;
  micCaptureStatus: MicCaptureStatus;
  toggleListening(voiceAgentRequested: boolean): Promise<void>;
  cancelRecording(): Promise<boolean>;
  cancelProcessing(): boolean;
  getAudioLevel(): number | null;
}

/**
 * The cast widens the literal, so the state can later hold the other capture statuses.
 */
const atRest = { isRecording: false, isProcessing: false, micCaptureStatus: 'inactive' as MicCaptureStatus };

/** The least of a dictation: the pushes start and stop the recording, and its text is pasted. */
export function useAudioRecording(onToggle: () => void): DictationSession {
  const [state, setState] = useState(atRest);
  const [isPreparing, setIsPreparing] = useState(false);
  // A ref lets the stable callbacks reach the current engine. It is null until the effect has run,
  // so each use allows for that.
  const running = useRef<AudioManager>(null);

  const start = useCallback(async () => {
    const engine = running.current;
    if (!engine || !canStartDictation(engine.getState())) return;
    setIsPreparing(true);
    await engine.startRecording();
    setIsPreparing(false);
  }, []);
  const toggle = useCallback(async () => {
    // Asks the engine and not the React state, which may be a render behind when two pushes come
    // close together.
    if (running.current?.getState().isRecording) running.current.stopRecording();
    else await start();
  }, [start]);

  useEffect(() => {
    const engine = createEngine();
    running.current = engine;
    // A new engine is at rest, and the service hears so before the first state change.
    bridge.dictationLifecycleStateChanged('idle', 'dictation');
    engine.setCallbacks({
      onStateChange({ isRecording, isProcessing, micCaptureStatus }) {
        // Recording goes first: if an earlier text is still processed while a new recording runs,
        // the service is told 'recording'.
        const lifecycle = isRecording ? 'recording' : isProcessing ? 'processing' : 'idle';
        bridge.dictationLifecycleStateChanged(lifecycle, 'dictation');
        // A change may come without a capture status; the last known one then stays.
        setState((before) => ({
          isRecording,
          isProcessing,
          micCaptureStatus: micCaptureStatus ?? before.micCaptureStatus,
        }));
      },
      onError: ({ title, description }) => void logger.error(title, { description }, 'dictation'),
      // Snippets are read when the text is ready, so one edited during the recording already
      // applies.
      onTranscriptionComplete: ({ text }) =>
        void engine.safePaste(textRules.expandSnippets(text.trim(), getSettings().snippets)),
    });
    // The action is not awaited: for start and toggle, onToggle runs while the recording may still
    // be preparing.
    const answer = (act: () => unknown) => () => {
      act();
      onToggle();
    };
    const stops = [
      bridge.onToggleDictation(answer(toggle)),
      bridge.onStartDictation(answer(start)),
      bridge.onStopDictation(answer(() => engine.stopRecording())),
    ];
    // The pushes are cut off first, so none can reach an engine that is being cleaned up.
    return () => {
      for (const unsubscribe of stops) unsubscribe();
      engine.cleanup();
    };
  }, [start, toggle, onToggle]);

  return {
    ...state,
    isPreparing,
    isAssistantVoice: false,
    isStopping: false,
    toggleListening: toggle,
    // Without an engine there is nothing to cancel, so this and the next answer false, and the
    // level is null.
    cancelRecording: async () => running.current?.cancelRecording() ?? false,
    cancelProcessing: () => running.current?.cancelProcessing() ?? false,
    getAudioLevel: () => running.current?.getRecordingAudioLevel() ?? null,
  };
}
