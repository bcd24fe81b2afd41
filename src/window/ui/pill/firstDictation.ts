/*
 * Runs dictation from end to end while the component that uses the hook is mounted. Pushes from
 * the bridge start, stop or cancel one audio engine, recordings go to the local Whisper call, and
 * the answer returns through the engine's callbacks to be pasted or logged. Each change of
 * activity goes both to React and to the bridge, so the two are told the same.
 */
import { useEffect, useState } from 'react';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { AudioManager } from '../../recording/engine/audioManager.ts';
import type { EngineCore, TranscriptionPart } from '../../recording/engine/parts.ts';
import { canStartDictation } from '../../recording/rules/dictationReadiness.ts';
import { getSettings, useSettingsStore } from '../../settings/index.ts';

/** Sends each recording to the local whisper server. */
const localWhisper = ({ state, pipelines, language }: EngineCore): TranscriptionPart => ({
  abort: () => undefined,
  async processAudio(recording, _metadata, pipeline) {
    try {
      const audio = new Uint8Array(await recording.arrayBuffer());
      const { whisperModel: model } = getSettings();
      const spoken = language.getEffectiveSttLanguage();
      const answer = await bridge.transcribeLocalWhisper(audio, { model, language: spoken });
      // The pipeline is settled before its result is reported; a false answer drops the result
      // without any callback.
      if (!pipelines.settle(pipeline)) return;
      if (answer.success)
        state.callbacks.onTranscriptionComplete?.({ success: true, text: answer.text ?? '' });
      else state.callbacks.onError?.({ title: 'Transcription failed', description: answer.error ?? '' });
    } catch (error) {
      // A call that throws settles the pipeline too, and the error is reported whatever settle
      // returns.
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
    textRules: {
      // These rules leave the text as it is: no hint words, no prompt match, no change of script.
      getDictionaryHintWords: () => [],
      matchesDictionaryPrompt: () => false,
      mergeWhisperPrompt: (prompt) => prompt,
      resolveChineseScriptTarget: () => null,
      applyChineseScript: async (text) => text,
    },
    refineTranscript: async (transcript) => transcript,
    resolveMicrophone: async () => ({ mode: 'system', status: 'default', device: null }),
    followsSystemDefaultMic: () => true,
    createHistory: () => ({
      safePaste: async (text, options) => (await bridge.pasteText(text, options)).pasted,
      // Nothing is stored, and the engine still gets true as the answer.
      saveTranscription: async () => true,
      saveDiscardedTranscription: async () => undefined,
    }),
    createTranscription: localWhisper,
  });

type Activity = 'idle' | 'recording' | 'processing';

/** The least of a dictation: the pushes start and stop the recording, and its text is pasted. */
export function useFirstDictation(): Activity {
  const [activity, setActivity] = useState<Activity>('idle');
  useEffect(() => {
    const engine = createEngine();
    const report = (now: Activity) => {
      setActivity(now);
      bridge.dictationLifecycleStateChanged(now, 'dictation');
    };
    report('idle');
    engine.setCallbacks({
      // Recording wins when both flags are set, so processing is reported only once no recording
      // runs.
      onStateChange: ({ isRecording, isProcessing }) =>
        report(isRecording ? 'recording' : isProcessing ? 'processing' : 'idle'),
      onError: ({ title, description }) => void logger.error(title, { description }, 'dictation'),
      onTranscriptionComplete: ({ text }) => void engine.safePaste(text.trim()),
    });
    const start = () => {
      // The toggle and the start push both come through here, so neither can start a recording
      // that the readiness rule refuses.
      if (canStartDictation(engine.getState())) void engine.startRecording();
    };
    const stop = () => void engine.stopRecording();
    const stops = [
      bridge.onToggleDictation(() => (engine.getState().isRecording ? stop() : start())),
      bridge.onStartDictation(start),
      bridge.onStopDictation(stop),
      bridge.onCancelHotkeyPressed(() => engine.cancelRecording()),
    ];
    return () => {
      // Unsubscribing comes first, so that no push reaches an engine that has been cleaned up.
      for (const unsubscribe of stops) unsubscribe();
      engine.cleanup();
    };
  }, []);
  return activity;
}
