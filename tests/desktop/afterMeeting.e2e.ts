/*
 * Holds meetings with synthetic voices on a virtual desktop and checks the lines, speakers,
 * playback and recordings that the application makes of them. One voice is fed to the microphone
 * from inside a page, while the others are played through the desktop's sound. Helpers then read
 * the note over the bridge and the sessions from disk. Both tests share the desktop and the
 * variable `orvane`, which the second test sets anew at each launch, so helpers must read it at
 * the time of the call.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { MODEL_FILES } from '../../src/service/speakers/diarization/diarizationModels.ts';
import { delay } from '../../src/shared/async/delay.ts';
import { attempt } from '../../src/shared/attempt.ts';
import type { Bridge } from '../../src/shared/bridge/index.ts';
import type { TranscriptSegment } from '../../src/shared/bridge/meetingRecords.ts';
import { playableUrl } from '../../src/shared/meetings/mediaAddress.ts';
import { installSmallRecogniser } from '../servers/installSmallRecogniser.ts';
import { makeSegmentationModel, makeVoiceEmbeddingModel } from '../servers/models/voiceModels.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const WINDOW = 'we will open the window and read the first page of the book';
const NOTES = 'please send the meeting notes to the whole team tomorrow morning';
const PATIENCE = { timeout: 300_000, interval: 100 };
/**
 * Also the number of sessions, track pairs and lines that the second test expects at its end.
 */
const KILLS = 6;

let desktop: VirtualDesktop;
let orvane: Orvane;
/**
 * Reads `desktop` when called, so it works only once the setup has assigned it.
 */
const at = (...path: string[]) => join(desktop.home, ...path);
const launch = () =>
  launchOrvane(desktop, { env: { ORVANE_RESOURCES: at('resources'), ORVANE_CACHE_ROOT: at('models') } });

function lay(path: string, content: string | Uint8Array): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}

beforeAll(async () => {
  desktop = await startVirtualDesktop({ sound: true });
  await installSmallRecogniser(at('resources'));
  lay(at('models/whisper-models/ggml-base.bin'), '');
  lay(at('models/diarization-models', MODEL_FILES.segmentation), makeSegmentationModel());
  lay(at('models/diarization-models', MODEL_FILES.embedding), makeVoiceEmbeddingModel());
  lay(at('models/diarization-models', MODEL_FILES.vad), '');
  // The user and the high voice say the same sentence, so the words cannot tell them apart, only
  // the voice can.
  for (const [name, voice, text] of [
    ['low', 'rms', WINDOW],
    ['high', 'slt', NOTES],
    ['own', 'awb', NOTES],
  ] as const) {
    await desktop.run('flite', ['-voice', voice, '-t', text, '-o', at(`${name}.wav`)]);
    // Raw 16-bit samples at 24,000 a second, without a header: 48 bytes are one millisecond. The
    // pace of the feeding and the waiting times rest on this.
    await desktop.run('ffmpeg', ['-i', at(`${name}.wav`), '-ar', '24000', '-f', 's16le', at(`${name}.pcm`)]);
  }
  orvane = await launch();
});
afterAll(async () => {
  await orvane?.quit();
  await desktop.stop();
});

/** Plays a recording window: feeds the microphone at its real pace, and adds the lines to the note once they have speakers. */
function recordInPage(page: Page, noteId: number, microphone: string) {
  // The function that stops the recording cannot leave the page, so the caller gets a handle to
  // it. The sound goes in as base64 because arguments are serialised.
  return page.evaluateHandle(
    async ([id, base64]) => {
      const bridge: Bridge = Reflect.get(globalThis, 'orvane');
      const sound = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
      const sessionId = crypto.randomUUID();
      const options = { provider: 'local', localProvider: 'whisper', localModel: 'base' } as const;
      const started = await bridge.meetingTranscriptionStart({
        ...options,
        sessionId,
        noteId: id,
        autoEndEligible: false,
      });
      if (!started.success) throw new Error(started.error);
      let sent = 0;
      const begun = Date.now();
      const feeding = setInterval(() => {
        // Sized by the time that has passed, not by the tick, so a late tick catches up: 4,800
        // bytes after 100 ms, then 7,200 if the next comes at 250 ms. Past the end of the sound,
        // `subarray` is empty and the chunk stays zero, which is silence.
        const chunk = new Uint8Array((Date.now() - begun) * 48 - sent);
        chunk.set(sound.subarray(sent, sent + chunk.length));
        sent += chunk.length;
        bridge.meetingTranscriptionSend(chunk, 'mic');
      }, 100);
      return async () => {
        clearInterval(feeding);
        // Listens before it asks for the stop, or the event could come while nobody waits for it.
        const separated = new Promise<unknown>((resolve) => bridge.onMeetingDiarizationComplete(resolve));
        await bridge.meetingTranscriptionStop(sessionId);
        await separated;
      };
    },
    [noteId, microphone] as const,
  );
}

/** The user speaks first, then these voices on the call. Answers the lines as they were at the stop. */
async function holdMeeting(noteId: number, voices: string[]): Promise<TranscriptSegment[]> {
  const own = readFileSync(at('own.pcm'));
  const recording = await recordInPage(await orvane.window('pill'), noteId, own.toString('base64'));
  // Lets the user's sentence run out and adds a second of silence, so that it does not overlap the
  // first voice on the call.
  await delay(own.length / 48 + 1000);
  for (const voice of voices) {
    await desktop.run('paplay', ['-d', 'vspeaker', at(`${voice}.wav`)]);
    await delay(1500); // a pause between two speakers
  }
  await recording.evaluate((stop) => stop());
  return linesOf(noteId);
}

/**
 * `sessions` counts all recordings of the note so far, not just the new ones. The pass is over
 * when its time is set, nothing is busy and that many sessions are on disk.
 */
const passAfter = (noteId: number, sessions: number) =>
  expect
    .poll(async () => {
      const held = sessionsOf(noteId).length; // first: a new one takes back what the status says of those before
      const { reprocessedAt, busy } = await orvane.bridge.getMeetingAudioStatus(noteId);
      return [Boolean(reprocessedAt), busy, held];
    }, PATIENCE)
    .toEqual([true, null, sessions]);

/**
 * The empty list is for a file that is not there yet or cannot be parsed, so that polling can go
 * on.
 */
const sessionsOf = (noteId: number): Array<{ id: string; tracks: object }> =>
  attempt(
    () => JSON.parse(readFileSync(join(orvane.recordingsOf(noteId), 'meta.json'), 'utf8')).sessions,
    [],
  );

/** With the names that the note's view shows. */
async function linesOf(noteId: number): Promise<TranscriptSegment[]> {
  const mappings = await orvane.bridge.getSpeakerMappings(noteId);
  const lines: TranscriptSegment[] = JSON.parse((await orvane.bridge.getNote(noteId))?.transcript ?? '[]');
  const nameOf = ({ speaker }: TranscriptSegment) =>
    mappings.find(({ speaker_id }) => speaker_id === speaker)?.display_name;
  // Replaces the name stored in the line. Without a mapping it becomes undefined, and `turnsOf`
  // falls back to the speaker's id.
  return lines.map((line) => ({ ...line, speakerName: nameOf(line) }));
}

/**
 * Joins neighbouring lines of one speaker: you, you, speaker_0, speaker_0, you become three turns.
 */
const turnsOf = (lines: TranscriptSegment[]) =>
  lines
    .map(({ speaker, speakerName }) => speakerName ?? speaker)
    .filter((name, index, all) => name !== all[index - 1]);

/** How loud the loudspeaker gets in the second after a player has jumped to this moment. */
async function loudnessAt(url: string, seconds: number): Promise<number> {
  const page = await orvane.window('pill');
  return page.evaluate(
    async ([address, time]) => {
      const { Audio, AudioContext } = globalThis;
      const audio = new Audio(address);
      const context = new AudioContext();
      const analyser = context.createAnalyser();
      // The element's sound now flows into the analyser, which is connected to nothing further, so
      // it is measured without reaching the desktop's speakers.
      context.createMediaElementSource(audio).connect(analyser);
      audio.currentTime = time;
      await Promise.all([context.resume(), audio.play()]);
      const samples = new Float32Array(analyser.fftSize);
      let peak = 0;
      // Goes by the time of the recording, not the clock, so slow loading does not shorten the
      // stretch that is measured.
      while (audio.currentTime < time + 0.5) {
        await new Promise((resolve) => setTimeout(resolve, 20));
        analyser.getFloatTimeDomainData(samples);
        peak = Math.max(peak, ...samples);
      }
      audio.pause();
      await context.close();
      return peak;
    },
    [playableUrl(url), seconds] as const,
  );
}

it('turns a recording into a note that says who said what, plays it, and goes on with it later', async () => {
  const { id } = (await orvane.bridge.saveNote('Planning', '')).note ?? { id: 0 };
  const atStop = await holdMeeting(id, ['low', 'high', 'low', 'high']);
  // Compares sets, because the order of turns is checked only after the later pass.
  expect(new Set(turnsOf(atStop))).toEqual(new Set(['you', 'speaker_0', 'speaker_1']));

  await passAfter(id, 1);
  const first = await linesOf(id);
  // Skips the user's line. This counts on one line for each turn.
  const [, low, high, lowAgain] = first;
  expect(turnsOf(first)).toEqual(['you', low?.speaker, high?.speaker, low?.speaker, high?.speaker]);
  expect([low?.text, high?.text]).toEqual([
    expect.stringContaining('the window'),
    expect.stringContaining('tomorrow'),
  ]);
  expect((await orvane.bridge.getNote(id))?.note_type).toBe('meeting');

  const playback = await orvane.bridge.getMeetingPlayback(id);
  const [{ url = '', offsetSeconds = 0 } = {}] = playback.status === 'ready' ? playback.sessions : [];
  // A timestamp counts from the start of the note's recordings, the player from the start of its
  // file; the offset is the difference.
  expect(await loudnessAt(url, (lowAgain?.timestamp ?? 0) - offsetSeconds)).toBeGreaterThan(0.05);
  // From 1.4 to about 0.9 seconds before the line falls into the pause of 1.5 seconds between two
  // voices. A jump that lands too late would hear speech here.
  expect(await loudnessAt(url, (lowAgain?.timestamp ?? 0) - offsetSeconds - 1.4)).toBeLessThan(0.02);

  await orvane.bridge.setSpeakerMapping(id, high?.speaker ?? '', 'Dana');
  // The second recording must recognise the voice named in the first. Its two sentences in a row
  // make a single turn of Dana.
  await holdMeeting(id, ['high', 'high']);
  await passAfter(id, 2);
  await expect
    .poll(async () => turnsOf(await linesOf(id)))
    .toEqual(['you', low?.speaker, 'Dana', low?.speaker, 'Dana', 'you', 'Dana']);
  const times = (await linesOf(id)).map(({ timestamp = 0 }) => timestamp);
  expect(times.slice(0, first.length)).toEqual(first.map(({ timestamp }) => timestamp));
  expect(times).toEqual(times.toSorted((a, b) => a - b));

  await orvane.bridge.reprocessMeetingNote(id, { redo: { speakers: true }, numSpeakers: 2 });
  // Waits until the new pass holds the transcript. The two sessions are there already, so
  // `passAfter` could otherwise be content with the state before it.
  await expect.poll(() => orvane.bridge.correctNoteLines(id, [])).toMatchObject({ error: 'TRANSCRIPT_BUSY' });
  await passAfter(id, 2);
  expect(turnsOf(await linesOf(id))).toHaveLength(4);
}, 900_000);

/** The programs that work on a recording and were started on this desktop. */
const workers = () =>
  readdirSync('/proc').filter((pid) => {
    // A process can end between the listing and the reading, and many entries of /proc are no
    // processes; both count as empty text and drop out.
    const read = (file: string) => attempt(() => readFileSync(`/proc/${pid}/${file}`, 'utf8'), '');
    return (
      /ffmpeg|sherpa-onnx-diarize|whisper-server/.test(read('cmdline')) &&
      read('environ').includes(desktop.home)
    );
  });

it('loses no sound and leaves no program behind, whenever it is killed', async () => {
  const { id } = (await orvane.bridge.saveNote('Cut short', '', 'meeting')).note ?? { id: 0 };
  const captures = join(orvane.userData, 'meeting-captures');
  // Needs the running application, so it is read before the quit. The files laid below name their
  // owner by it.
  const owner = basename(orvane.recordingsOf(id));
  // Two minutes of silence follow the sentence, which gives the programs more to work through.
  const call = Buffer.concat([readFileSync(at('low.pcm')), Buffer.alloc(48_000 * 120)]);
  await orvane.quit();

  for (let kill = 0; kill < KILLS; kill++) {
    const track = (kind: string, sound: Buffer) => {
      lay(join(captures, `${kill}-${kind}.pcm`), sound);
      // Starts lie ten minutes apart, so recordings of little more than two minutes do not
      // overlap.
      return { pcmPath: `${kill}-${kind}.pcm`, startedAt: 1_800_000_000_000 + kill * 600_000, gaps: [] };
    };
    const tracks = { system: track('system', call), mic: track('mic', Buffer.alloc(call.length)) };
    lay(join(captures, `${kill}.json`), JSON.stringify({ noteId: id, owner, sessionId: null, tracks }));
    orvane = await launch();
    // The span grows from 600 ms in the first round to 3,600 ms in the sixth, so the kills hit
    // different stages of the work.
    await delay(Math.random() * 600 * (kill + 1));
    // This signal cannot be caught, so the application has no chance to end its helpers itself.
    orvane.process.kill('SIGKILL');
    await orvane.ended();
    await expect.poll(workers, PATIENCE).toEqual([]);
  }

  orvane = await launch();
  await passAfter(id, KILLS);
  expect(sessionsOf(id).map(({ tracks }) => Object.keys(tracks).join())).toEqual(
    Array(KILLS).fill('system,mic'),
  );
  // One line for each capture, neither lost nor doubled: a line at 1,203 seconds belongs to the
  // third and rounds to 2.
  expect((await linesOf(id)).map(({ timestamp = 0 }) => Math.round(timestamp / 600))).toEqual([
    ...Array(KILLS).keys(),
  ]);
  expect(readdirSync(captures)).toEqual([]);

  // Taken while the note still exists, to look for the folder after it is gone.
  const recordings = orvane.recordingsOf(id);
  await orvane.bridge.deleteNote(id);
  await orvane.bridge.emptyDeletedNotes();
  await expect.poll(() => existsSync(recordings)).toBe(false);
}, 900_000);
