/*
 * Runs the transcription and diarization engines end to end, on speech made by flite and against
 * servers that are really started. machine() builds the dependencies for a chosen set of
 * downloaded models, and program() writes small scripts that stand in for a server or helper that
 * misbehaves. The recordings and the resources folder are made once in beforeAll and shared, so
 * tests may read them but must not change them. The cases go from the built-in engine to engines
 * picked by hand, servers shared with dictation, the real Whisper server and Qwen.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { installEngines } from '../../../../tests/servers/installEngines.ts';
import { installSmallRecogniser } from '../../../../tests/servers/installSmallRecogniser.ts';
import { makeWhisperModel } from '../../../../tests/servers/makeWhisperModel.ts';
import { writeTransducerModel } from '../../../../tests/servers/models/transducerModel.ts';
import {
  makeSegmentationModel,
  makeVoiceEmbeddingModel,
} from '../../../../tests/servers/models/voiceModels.ts';
import { silentLogger as logger } from '../../../shared/logger.ts';
import { FLUID_DIARIZER_ID, FLUID_ENGINE_ID } from '../../../shared/meetings/engineIds.ts';
import { LocalModelDownloadStatus } from '../../../shared/speech/localModelDownloadStatus.ts';
import { getModelRuntime } from '../../../shared/speech/parakeetModelInfo.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { SidecarPidFiles } from '../../core/processes/sidecarPidFiles.ts';
import { isProcessAlive } from '../../core/processes/sidecarReaper.ts';
import { DiarizationManager } from '../../speakers/diarization/diarizationManager.ts';
import { DiarizationModels } from '../../speakers/diarization/diarizationModels.ts';
import { convertToWav } from '../../speech/audio/ffmpegUtils.ts';
import { ParakeetWsServer } from '../../speech/sherpa/parakeetWsServer.ts';
import { WhisperServerManager } from '../../speech/whisper/whisperServerManager.ts';
import { scratchFolder } from '../testing/madeAudio.ts';
import type { TranscriptionEngineDeps } from './engineDeps.ts';
import { listDiarizationEngines, listReprocessEngines } from './engineLists.ts';
import { bestSpeechModel, gatherEngineDeps } from './gatherEngineDeps.ts';
import { createDiarizationEngines } from './meetingDiarizationEngines.ts';
import { createTranscriptionEngines } from './meetingTranscriptionEngines.ts';
import { QwenDownloads } from './qwenDownloads.ts';
import { QWEN_ALIGNER_REPO } from './qwenModels.ts';
import { decodeToWav } from './wavFiles.ts';

const PARAKEET = 'parakeet-tdt-0.6b-v3';
const STREAMING = 'nemotron-speech-streaming-en-0.6b';
const QWEN = 'qwen3-asr-0.6b';
const SENTENCE = 'we will open the window and read the first page of the book';
/**
 * What the made transducer models answer with. It differs from SENTENCE, so a test can tell a made
 * model's answer from words really recognised in the audio.
 */
const MADE_WORDS = 'Good morning to everyone';

const folder = mkdtempSync(join(tmpdir(), 'orvane-test-'));
const at = (...path: string[]) => join(folder, ...path);
/** The sentence after 40 seconds of silence; and two voices in turn. */
const [late, talk] = [at('late.wav'), at('talk.wav')];

// Needs flite and ffmpeg on the PATH; without them this hook throws and no test in the file runs.
// The resources are installed before the variable points to them.
beforeAll(async () => {
  await installSmallRecogniser(at('resources'));
  await installEngines(at('resources'), 'sherpa-onnx');
  vi.stubEnv('ORVANE_RESOURCES', at('resources'));
  for (const voice of ['rms', 'slt'])
    execFileSync('flite', ['-voice', voice, '-t', SENTENCE, '-o', at(`${voice}.wav`)]);
  const ffmpeg = (...args: string[]) => execFileSync('ffmpeg', ['-v', 'error', ...args]);
  // adelay counts in milliseconds, so 40000 puts 40 seconds of silence before the sentence.
  ffmpeg('-i', at('rms.wav'), '-af', 'adelay=40000', late);
  // Joins four inputs into one audio stream, with the voices in the order rms, slt, rms, slt.
  ffmpeg(
    ...['rms', 'slt', 'rms', 'slt'].flatMap((voice) => ['-i', at(`${voice}.wav`)]),
    '-filter_complex',
    'concat=n=4:v=0:a=1',
    talk,
  );
  // Vitest runs a function returned from beforeAll as its teardown.
  return () => vi.unstubAllEnvs();
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** A machine with these models. */
function machine(downloaded: string[], { speakerModels = true, environment = {} } = {}) {
  const cache = scratchFolder();
  // One store serves as both the Whisper and the Parakeet store, so a name in 'downloaded' counts
  // for whichever provider asks for it.
  const store = {
    isModelDownloaded: (model: string) => downloaded.includes(model),
    getModelPath: (model: string) => join(cache, model),
  };
  // Whisper names get a transducer folder too. The test with the real Whisper server therefore has
  // to replace it by a model file.
  for (const model of downloaded)
    writeTransducerModel(join(cache, model), MADE_WORDS, getModelRuntime(model));
  const models = new DiarizationModels({ logger, modelsDir: cache });
  // Both files must be there for the speaker models to count as downloaded; without them the
  // helper exists but its diarizer is null.
  if (speakerModels) {
    mkdirSync(dirname(models.pathOf('segmentation')));
    writeFileSync(models.pathOf('segmentation'), makeSegmentationModel());
    writeFileSync(models.pathOf('embedding'), makeVoiceEmbeddingModel());
  }
  const pidFiles = new SidecarPidFiles(cache);
  const diarization = new DiarizationManager({ models, pidFiles, logger });
  // The environment is passed even when empty, as ownHelper would otherwise fall back to
  // process.env and the dictation settings of whoever runs the tests.
  return gatherEngineDeps({ logger, pidFiles, whisper: store, parakeet: store, diarization, environment });
}

/**
 * Writes an executable script that runs under the same Node as the tests. The source finds its
 * arguments in 'args', without the interpreter and script path, and the mode is needed to start it
 * directly.
 */
function program(source: string): string {
  const path = join(scratchFolder(), 'program');
  writeFileSync(path, `#!${process.execPath}\nconst args = process.argv.slice(2);\n${source}`, {
    mode: 0o755,
  });
  return path;
}

const textOf = ({ words }: { words: Array<{ word: string }> }) => words.map(({ word }) => word).join(' ');

describe('the built-in engine', () => {
  test.each([FLUID_ENGINE_ID, 'whisper:base'])(
    '%s hears real words at their time, with the lag that the aligner expects',
    async (engineId) => {
      const onHeard = vi.fn();
      // 'base' is the only model on this machine, so the built-in engine has to choose it too and
      // both ids must give the same words and times.
      const heard = await createTranscriptionEngines(machine(['base'])).transcribeWords(engineId, late, {
        onHeard,
      });
      expect(textOf(heard)).toContain('open the window');
      // The sentence begins after 40 seconds, and this word one second later.
      expect(heard.words.find(({ word }) => word === 'window')?.start).toBeCloseTo(41 + 0.24, 1);
      // Progress is reported as a part of 1, and the last report must come close to the end of the
      // track.
      expect(onHeard.mock.lastCall?.[0]).toBeGreaterThan(0.9);
    },
  );

  test.each([PARAKEET, STREAMING])('runs %s, and invents nothing over silence', async (model) => {
    // With a single downloaded model the built-in engine has no other choice, so this covers both
    // an offline and a streaming model behind the same id.
    const heard = await createTranscriptionEngines(machine([model])).transcribeWords(
      FLUID_ENGINE_ID,
      at('rms.wav'),
    );
    expect(textOf(heard)).toBe(MADE_WORDS);
    const overSilence = await createTranscriptionEngines(machine([model])).transcribeWords(
      FLUID_ENGINE_ID,
      late,
    );
    // The sentence starts at 40 seconds. Stopping at 38 leaves two seconds of tolerance for a word
    // that is placed a little early.
    expect(overSilence.words.filter(({ start }) => start < 38)).toEqual([]);
  });

  test.each([null, 2])('tells two voices apart, expecting %s', async (numSpeakers) => {
    const { segments } = await createDiarizationEngines(machine(['base'])).diarize(FLUID_DIARIZER_ID, talk, {
      numSpeakers,
    });
    // A moment that no segment covers gives undefined, so a gap in the segments fails the
    // comparison as much as a wrong speaker does.
    const speakerAt = (time: number) =>
      segments.find(({ start, end }) => start <= time && time <= end)?.speaker;
    // One moment from each of the four joined sentences. The third must get the first speaker's
    // name back, not a new one.
    expect([1.5, 5.5, 9, 13].map(speakerAt)).toEqual(['speaker_0', 'speaker_1', 'speaker_0', 'speaker_1']);
  });

  test('says what really runs, and counts as missing without models', () => {
    // Reduces the first row of each list to its reason or, where it can run, its label.
    const entries = (deps: TranscriptionEngineDeps) =>
      [listReprocessEngines(deps)[0], listDiarizationEngines(deps)[0]].map(
        (entry) => entry?.unavailableReason ?? entry?.label,
      );
    expect(entries(machine([PARAKEET]))).toEqual([
      'Parakeet TDT 0.6B (built-in)',
      'pyannote 3.0 (sherpa-onnx)',
    ]);
    // The speaker models are on disk here. The diarizer is still missing, because without a speech
    // model there is no helper to carry it.
    expect(entries(machine([]))).toEqual(['helper-missing', 'helper-missing']);
    expect(entries(machine(['base'], { speakerModels: false }))).toEqual([
      'Whisper Base (built-in)',
      'not-downloaded',
    ]);
  });

  // Parakeet outranks Whisper where it knows the language, as for German. It does not know
  // Japanese, so 'small' wins, ranked above 'tiny'. With the language open, Parakeet is taken only
  // when it is the dictation model. In the last row the language is known but no model speaks it,
  // so the result is null, which the optional chaining turns into undefined.
  test.each([
    [['tiny', 'small', PARAKEET], 'de', '', PARAKEET],
    [['tiny', 'small', PARAKEET], 'ja', '', 'small'],
    [['tiny', PARAKEET], null, '', 'tiny'],
    [['tiny', PARAKEET], null, PARAKEET, PARAKEET],
    [[STREAMING], 'de', STREAMING, undefined],
  ])('of %j, for the language %s and dictating with "%s", takes %s', (downloaded, language, chosen, best) => {
    const environment = { LOCAL_TRANSCRIPTION_PROVIDER: 'nvidia', PARAKEET_MODEL: chosen };
    expect(bestSpeechModel(machine(downloaded), language, environment)?.model).toBe(best);
  });

  test('lets no stranger hear the meeting who has taken the port', async () => {
    const asked = join(scratchFolder(), 'asked');
    // Answers every request with an empty object and notes its method, so the file shows what was
    // sent to it. It runs detached from the test and therefore ends itself after a minute.
    const stranger = program(`
      const { appendFileSync } = require('fs');
      const answer = (request, response) => { appendFileSync('${asked}', request.method + ' '); response.end('{}'); };
      require('http').createServer(answer).listen(Number(args[0]), '127.0.0.1');
      setTimeout(() => process.exit(), 60000);`);
    // Starts the other server on the port it was given itself, in the background, then stays alive
    // without listening. The engine thus sees its own process running while someone else answers.
    const whisperServer = program(`
      const port = args[args.indexOf('--port') + 1];
      require('child_process').spawnSync('sh', ['-c', '${stranger} ' + port + ' >/dev/null 2>&1 &']);
      setInterval(() => {}, 1000);`);
    const deps = machine(['base']);
    const cancel = new AbortController();
    const run = createTranscriptionEngines({ ...deps, binaries: { ...deps.binaries, whisperServer } })
      .transcribeWords(FLUID_ENGINE_ID, talk, { signal: cancel.signal })
      .catch(() => undefined);
    // Four GETs show that the engine has asked repeatedly and been answered each time, so a
    // missing POST means something. A POST ends the wait at once and lets the last line fail.
    await vi.waitUntil(() => existsSync(asked) && /POST|(GET ){4}/.test(readFileSync(asked, 'utf8')));
    cancel.abort();
    // Cancelling rejects the run; the catch above absorbs that, as only the requests count here.
    await run;
    expect(readFileSync(asked, 'utf8')).not.toContain('POST');
  });

  test('takes its speech server with it when it is cancelled', async () => {
    const deps = machine(['base']);
    const pidFile = join(scratchFolder(), 'pid');
    // Never listens, so the run is still waiting for its server when it is cancelled.
    const whisperServer = program(
      `require('fs').writeFileSync('${pidFile}', String(process.pid)); setInterval(() => {}, 1000);`,
    );
    const cancel = new AbortController();
    const run = createTranscriptionEngines({
      ...deps,
      binaries: { ...deps.binaries, whisperServer },
    }).transcribeWords(FLUID_ENGINE_ID, talk, { signal: cancel.signal });
    // The file may exist before its content does. Number('') is 0, which is falsy, so the wait
    // goes on until a real process id can be read.
    const pid = await vi.waitUntil(() => existsSync(pidFile) && Number(readFileSync(pidFile, 'utf8')));
    cancel.abort();

    await expect(run).rejects.toMatchObject({ name: 'AbortError', message: 'Cancelled' });
    // No expect is needed: the wait itself fails if the process is still alive when its time is
    // up.
    await vi.waitUntil(() => !isProcessAlive(pid));
  });
});

test.each(['whisper:base', `nvidia:${PARAKEET}`])(
  'a model that the user dictates with is not loaded a second time: %s',
  async (engineId) => {
    const deps = machine(['base', PARAKEET]);
    // Collects the name of each process started, by the dictation servers as well as by the
    // engines, since both get the same callback.
    const launched: string[] = [];
    const watchHelperProcess = (_child: unknown, name: string) => launched.push(name);
    const needs = { logger, pidFiles: deps.pidFiles, userData: scratchFolder(), watchHelperProcess };
    const dictation = { whisper: new WhisperServerManager(needs), sherpa: new ParakeetWsServer(needs) };
    // Registered before anything starts, so the servers are stopped even when an expectation
    // fails.
    onTestFinished(() =>
      Promise.all([dictation.whisper.stop(), dictation.sherpa.stop()]).then(() => undefined),
    );
    const hear = () =>
      createTranscriptionEngines({ ...deps, dictation, watchHelperProcess }).transcribeWords(engineId, late);

    // The dictation servers have not started yet, so this run uses a server of its own and gives
    // the result to compare with.
    const alone = await hear();
    await dictation.whisper.start(deps.whisper.getModelPath('base'));
    await dictation.sherpa.start({
      id: PARAKEET,
      folder: deps.parakeet.getModelPath(PARAKEET),
      language: null,
    });
    // Forgets the baseline run and the two dictation servers just started. Whatever is in the list
    // afterwards was launched by the second run.
    launched.length = 0;
    expect(await hear()).toEqual(alone);
    expect(launched).toEqual([]);
  },
);

describe('an engine that the user picks', () => {
  test.each([PARAKEET, STREAMING])(
    '%s runs on a server of its own, which is gone afterwards',
    async (model) => {
      const deps = machine([model]);
      const heard = await createTranscriptionEngines(deps).transcribeWords(`nvidia:${model}`, late);
      expect(textOf(heard)).toContain(MADE_WORDS);
      // map makes a new array, so sorting it leaves the heard words as they are and the comparison
      // checks their real order.
      expect(heard.words.map(({ start }) => start)).toEqual(
        heard.words.map(({ start }) => start).sort((a, b) => a - b),
      );
      // An empty list shows that the server's entry was removed once the track was heard.
      expect(deps.pidFiles.readAll()).toEqual([]);
    },
  );

  test.each(['whisper:base', `nvidia:${PARAKEET}`])(
    'hears two recordings at once, each on a server of its own: %s',
    async (engineId) => {
      const runs = createTranscriptionEngines(machine(['base', PARAKEET]));
      // Both runs use the same engine and the same recording at the same time, so one that stopped
      // or took over the other's server would show up as a failure.
      const heard = await Promise.all([talk, talk].map((wav) => runs.transcribeWords(engineId, wav)));
      // Compares whole elements of the array: neither recording may come back without words.
      expect(heard.map(textOf)).not.toContain('');
    },
  );

  test.each([
    ['dies', 'process.exit(1)', { failure: 'sherpa-onnx ended before it had heard the whole recording' }],
    ['only hangs up', 'client.close()', { text: 'second third' }],
  ])('a streaming server that %s before its end', async (_name, end, outcome) => {
    // Ignores the audio and answers the first text message. Segment 0 is sent twice and out of
    // order, so 'second' must replace 'first' and stand before 'third' from segment 1. The ending
    // under test is put into the callback of the last send, so it happens only after the results
    // have gone out.
    const sherpaOnline = program(`
      const { WebSocketServer } = require('${join(process.cwd(), 'node_modules/ws')}');
      const port = Number(args.find((arg) => arg.startsWith('--port=')).slice(7));
      const result = (segment, word) => JSON.stringify({ segment, start_time: segment, tokens: [word], timestamps: [0] });
      new WebSocketServer({ port, host: '127.0.0.1' }, () => console.error('Listening on:')).on('connection', (client) =>
        client.on('message', (_frame, isBinary) => {
          if (isBinary) return;
          for (const message of [result(0, 'first'), result(1, 'third'), result(0, 'second')]) client.send(message);
          client.send('a partial', () => ${end});
        }));`);
    const deps = machine([STREAMING]);
    const run = createTranscriptionEngines({
      ...deps,
      binaries: { ...deps.binaries, sherpaOnline },
    }).transcribeWords(`nvidia:${STREAMING}`, talk);
    // Turns success and failure into plain objects, so one expectation serves both rows: a dead
    // server fails the run, while a closed connection keeps the words that had arrived.
    expect(
      await run.then(
        (heard) => ({ text: textOf(heard) }),
        (error) => ({ failure: error.message }),
      ),
    ).toEqual(outcome);
  });

  // Only 'base' is downloaded. Its row reaches the server below, whose exit code and error output
  // must both appear in the message; the other rows expect messages about the id, the model or the
  // helper instead.
  test.each([
    ['whisper:../../etc', 'Unknown transcription engine: whisper:../../etc'],
    ['whisper:large-v2', 'Unknown transcription engine: whisper:large-v2'],
    ['whisper:small', "Whisper small isn't downloaded"],
    ['whisper:base', 'program exited 3: no such model'],
    ['cohere:cohere-transcribe-03-2026', "cohere:cohere-transcribe-03-2026 can't produce word timings"],
    [`nvidia:${PARAKEET}`, `${PARAKEET} isn't downloaded`],
    [`qwen:${QWEN}`, "Qwen3-ASR helper isn't installed"],
  ])('%s fails with: %s', async (engineId, message) => {
    const deps = machine(['base']);
    const whisperServer = program(`console.error('no such model'); process.exit(3);`);
    const runs = createTranscriptionEngines({ ...deps, binaries: { ...deps.binaries, whisperServer } });
    await expect(runs.transcribeWords(engineId, talk)).rejects.toThrow(message);
  });
});

const REAL_WHISPER = join(process.cwd(), 'resources/bin/whisper-server');

// Skipped where the server binary has not been put into the resources folder.
test.skipIf(!existsSync(REAL_WHISPER)).each([FLUID_ENGINE_ID, 'whisper:tiny'])(
  '%s times words with the real whisper server',
  async (engineId) => {
    const resources = scratchFolder();
    await installEngines(resources, 'sherpa-onnx-diarize');
    symlinkSync(REAL_WHISPER, join(resources, 'bin', 'whisper-server'));
    vi.stubEnv('ORVANE_RESOURCES', resources);
    // Points back to the shared folder instead of removing the stub, because the tests that follow
    // still need those resources.
    onTestFinished(() => void vi.stubEnv('ORVANE_RESOURCES', at('resources')));
    const deps = machine(['tiny']);
    // machine() put a transducer folder at this path, while the real server reads a single file,
    // so the folder has to go first.
    rmSync(deps.whisper.getModelPath('tiny'), { recursive: true });
    writeFileSync(deps.whisper.getModelPath('tiny'), makeWhisperModel(MADE_WORDS, { timesWords: true }));

    expect(
      textOf(await createTranscriptionEngines(deps).transcribeWords(engineId, talk, { language: 'en' })),
    ).toBe(MADE_WORDS);
  },
);

describe('Qwen3-ASR', () => {
  // Prints a line that is not JSON before the record, and a second word that is not a timed one;
  // neither may disturb the result. A transcribe call has seven fixed arguments, so slice(7)
  // returns the optional ones as the heard word and the tests can read them there. On 'download',
  // args[4] is the cache folder, and the files written are those of the 0.6B model whichever model
  // was asked for.
  const helperSource = `
    const { mkdirSync, writeFileSync } = require('fs');
    if (args[0] === 'download') {
      for (const fraction of [0.004, 0.009, 0.011]) console.error(JSON.stringify({ type: 'progress', fraction }));
      for (const repository of ['Qwen3-ASR-0.6B-MLX-8bit', '${QWEN_ALIGNER_REPO}']) {
        const folder = args[4] + '/qwen3-speech/models/someone/' + repository;
        mkdirSync(folder, { recursive: true });
        for (const file of ['vocab.json', 'model.safetensors']) writeFileSync(folder + '/' + file, '');
      }
    }
    console.log('loading');
    console.log(JSON.stringify({ words: [{ word: args.slice(7).join(' ') || 'Hello', start: 5, end: 6 }, { word: 7 }] }));`;

  function withQwen() {
    const { hub, pushed } = fakeHub();
    // Answers like the built-in engine, with the same word at other times, so the result shows
    // whose times were used.
    const retimer = program(`console.log('{"words":[{"word":"hello","start":1.24,"end":2.24}]}')`);
    const base = machine(['base']);
    // The path is what makes the built-in helper available as a retimer.
    const helper = base.helper && { ...base.helper, path: retimer };
    const deps = { ...base, helper, qwenHelperPath: program(helperSource), qwenCacheDir: scratchFolder() };
    const needs = {
      downloads: new LocalModelDownloadStatus(),
      trackTelemetry: () => undefined,
      signal: new AbortController().signal,
    };
    return {
      deps,
      pushed,
      downloads: new QwenDownloads({ ...needs, engineDeps: () => deps, push: hub.push, logger }),
    };
  }

  test('is fetched once for two requests, and has failed when its files are not there', async () => {
    const { downloads, pushed } = withQwen();
    // The second request arrives while the first is still running, and both must succeed.
    expect(
      await Promise.all([downloads.downloadQwenAsrModel(QWEN), downloads.downloadQwenAsrModel(QWEN)]),
    ).toEqual(Array(2).fill({ success: true }));
    // One set of events proves a single download. The fractions are 0.4, 0.9 and 1.1 percent, yet
    // only 0 and 1 are pushed, as a whole percent is not repeated.
    expect(pushed.map(([, event]) => event)).toMatchObject([
      { percentage: 0 },
      { percentage: 1 },
      { type: 'complete', percentage: 100 },
    ]);
    // The helper exits with 0 here but leaves no files for this model, so the exit code alone must
    // not count as success.
    expect(await downloads.downloadQwenAsrModel('qwen3-asr-1.7b')).toEqual({
      success: false,
      error: expect.stringContaining('exited 0'),
    });
  });

  test('gets language, cuts and hint, and only its English is timed anew', async () => {
    const { deps, downloads } = withQwen();
    await downloads.downloadQwenAsrModel(QWEN);
    const { transcribeWords } = createTranscriptionEngines(deps);
    // 'de-AT' is shortened to 'de', and the cut at 20.050 seconds lies in the silence. As the
    // speech is not English, the times 5 to 6 stay as Qwen gave them.
    expect(
      (await transcribeWords(`qwen:${QWEN}`, late, { language: 'de-AT', context: 'Ana Silva.' })).words,
    ).toEqual([{ word: '--language de --cuts 20.050 --context Ana Silva.', start: 5, end: 6 }]);
    // 'auto' and a blank hint add no options, and neither does this shorter recording, so the
    // helper falls back to 'Hello'. An open language counts as English: the spelling stays Qwen's,
    // while the retimer's 1.24 to 2.24 comes out as 1 to 2.
    expect((await transcribeWords(`qwen:${QWEN}`, talk, { language: 'auto', context: ' ' })).words).toEqual([
      { word: 'Hello', start: 1, end: 2 },
    ]);
  });
});

// ffmpeg tells a format by its content, so the name 'song.mp3' does not stop it from seeing a
// list. The list names talk.wav, which exists beside it, so the failure cannot come from a missing
// file.
test('a playlist under the name of a sound file reads no other file', async () => {
  const playlist = at('song.mp3');
  writeFileSync(playlist, "ffconcat version 1.0\nfile 'talk.wav'\n");
  await expect(convertToWav(playlist, at('stolen.wav'))).rejects.toThrow('whitelist');
  await expect(decodeToWav('ffmpeg', playlist, at('stolen.wav'))).rejects.toThrow('ffmpeg exited 1');
});
