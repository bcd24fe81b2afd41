import { PASS_NICENESS } from '../../../shared/meetings/passPriority.ts';
import { loudnessFrames } from '../../../shared/meetings/words/loudness.ts';
import { spreadPiles } from '../../../shared/meetings/words/spreadPiles.ts';
import { FLUID_EMISSION_LAG_SECONDS, SAMPLE_RATE } from '../../../shared/meetings/words/timedWords.ts';
import { whisperTokensToWords } from '../../../shared/meetings/words/tokensToWords.ts';
import { pcm16ToWav } from '../../../shared/speech/audioUtils.ts';
import { whisperEnvironment } from '../../../shared/speech/whisperEnvironment.ts';
import { whisperForm } from '../../../shared/speech/whisperForm.ts';
import { askOwnServer } from '../../core/processes/ownServer.ts';
import { postInference } from '../../speech/whisper/whisperInference.ts';
import { buildWhisperServerArgs } from '../../speech/whisper/whisperServerArgs.ts';
import type { WhisperServerManager } from '../../speech/whisper/whisperServerManager.ts';
import { engineThreads } from './engineDeps.ts';
import type { ServedEar } from './hearOnServer.ts';

const WHISPER_PORTS = [8230, 8249] as const;

/** Without a prompt whisper writes its first window in lower case without punctuation, and goes on that way. */
const STYLE_PROMPT = "Um, yeah, so, you know, we're, uh, we're just getting started.";

interface WhisperEngine {
  program: string;
  modelPath: string;
  language: string | null;
  /** What the user dictates with. */
  dictation: Pick<WhisperServerManager, 'lendBetweenDictations'> | undefined;
}

/** What is asked for with each piece of sound. The prompt is English, and would draw another language towards it. */
const fieldsFor = (language: string | null) => ({
  response_format: 'verbose_json',
  token_timestamps: 'true',
  // They would cost another hearing.
  no_language_probabilities: 'true',
  language: language ?? 'auto',
  prompt: language === 'en' ? STYLE_PROMPT : '',
  entropy_thold: '2.8',
  logprob_thold: '-1.25',
  niceness: String(PASS_NICENESS),
});

export function whisperEar({ program, modelPath, language, dictation }: WhisperEngine): ServedEar {
  const requestPath = `/${crypto.randomUUID()}`;
  const hear = async (
    server: Parameters<typeof postInference>[0],
    samples: Int16Array,
    signal: AbortSignal,
  ) => {
    const bytes = new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength);
    const answer = await postInference(server, whisperForm(pcm16ToWav(bytes), fieldsFor(language)), signal);
    return spreadPiles(whisperTokensToWords(Object(answer)), loudnessFrames(samples, SAMPLE_RATE));
  };
  return {
    missingLagSeconds: FLUID_EMISSION_LAG_SECONDS,
    endsEarly: true,
    hearBetweenDictations: async (samples, signal) =>
      (await dictation?.lendBetweenDictations(
        modelPath,
        (server, free) => hear(server, samples, free),
        signal,
      )) ?? null,
    run: {
      program,
      env: { ...whisperEnvironment(process.env), WHISPER_REQUEST_PATH: requestPath },
      ports: WHISPER_PORTS,
      argsFor: (port) =>
        buildWhisperServerArgs({ modelPath, port, threads: engineThreads(), timesWords: true }),
      pidFile: 'reprocess-whisper',
      // Its output reaches a pipe only when it ends, so it is asked whether it listens.
      isReady: async ({ port, process }) => (await askOwnServer(process.pid, port)) !== null,
    },
    hearOn:
      ({ port }) =>
      (samples, signal) =>
        hear({ port, requestPath }, samples, signal),
  };
}
