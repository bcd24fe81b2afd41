// A meeting on a real desktop: the others come out of the loudspeaker, and the microphone hears them too.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, it, onTestFinished } from 'vitest';
import { attempt } from '../../src/shared/attempt.ts';
import type { TranscriptSegment } from '../../src/shared/meetings/transcript/segmentFields.ts';
import { parseTranscriptSegments } from '../../src/shared/meetings/transcript/transcriptSegments.ts';
import { KEYS } from '../servers/providers/accounts.ts';
import { startProviderServer } from '../servers/providers/providerServer.ts';
import { endRunning, runningOn } from './application.ts';
import { addEcho, meetingRecorderIn, onSmallRecogniser } from './meetingRecorder.ts';
import { type LaunchOptions, launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

/**
 * For what happens while a meeting runs or right after it.
 */
const PATIENTLY = { timeout: 60_000 };
/**
 * For what is there only once the recording has been gone through again after the meeting, which
 * takes far longer.
 */
const AFTER_THE_PASS = { timeout: 180_000, interval: 500 };
/** So small a recogniser mishears any one word. */
const WORDS = {
  question: /weather|price|house/,
  remark: /children|mountains|summer/,
  answer: /letter|office|tomorrow/,
};
let desktop: VirtualDesktop;
let orvane: Orvane;
/**
 * What each launch has in common. Tests lay their own environment and settings on top.
 */
let local: LaunchOptions;

const inHome = (...names: string[]) => join(desktop.home, ...names);
/**
 * The others are played to the loudspeaker, while the user's words go straight to the microphone.
 */
const theySay = (name: string) => desktop.run('paplay', ['-d', 'vspeaker', inHome(`${name}.wav`)]);
const userSays = () => desktop.speak(inHome('answer.wav'));
/**
 * Joins the text of one side in lower case, as the patterns are written, and drops the lines of
 * the other.
 */
const wordsOf = (lines: readonly TranscriptSegment[], side: string) =>
  lines.flatMap(({ source, text }) => (source === side ? text.toLowerCase() : [])).join(' ');

/**
 * Reads the stored note each time, not what the page shows, so a line counts only when it has been
 * saved.
 */
const storedLines = async (noteId: number) =>
  parseTranscriptSegments((await orvane.bridge.getNote(noteId))?.transcript);

async function launch({ env, settings }: LaunchOptions = {}): Promise<void> {
  // The two inner objects are merged key by key. Spreading a test's options as a whole would throw
  // out the settings for the small recogniser.
  orvane = await launchOrvane(desktop, {
    ...local,
    env: { ...local.env, ...env },
    settings: { ...local.settings, ...settings },
  });
}

async function startMeeting(options?: LaunchOptions) {
  await launch(options);
  const recorder = await meetingRecorderIn(await orvane.window('pill'));
  const noteId = (await orvane.bridge.saveNote('Planning', '')).note?.id ?? 0;
  await recorder.start(noteId);
  // Fails at once if the recording did not begin, instead of after a minute of waiting for words.
  expect(await recorder.state()).toMatchObject({ isRecording: true, error: null });
  const heard = async (side: string) => wordsOf(await storedLines(noteId), side);
  /** Sound that has been played may still be on its way, so only its words tell that it has arrived. */
  const untilHeard = (side: string, words: RegExp) =>
    expect.poll(() => heard(side), PATIENTLY).toMatch(words);
  return { ...recorder, noteId, heard, untilHeard };
}

/** Whether each track of a note is in the archive, with speech on it. */
async function keptTracks(noteId: number): Promise<Record<string, boolean>> {
  const folder = orvane.recordingsOf(noteId);
  // The sound may reach the archive only some time after the meeting has ended, so the folder is
  // not read before the bridge reports it.
  await expect
    .poll(async () => (await orvane.bridge.getMeetingAudioStatus(noteId)).hasAudio, PATIENTLY)
    .toBe(true);
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' });
  const hasSound = async (track: string) => {
    const path = join(folder, files.find((file) => file.endsWith(`${track}.m4a`)) ?? '');
    // The path is passed as $0 and is not pasted into the command, so the shell does not split it.
    // ffmpeg writes its report to the error output, which is why that is redirected.
    const report = await desktop.run('sh', ['-c', 'ffmpeg -i "$0" -af volumedetect -f null - 2>&1', path]);
    // A peak of -6.5 dB counts as sound, -91 dB as silence. A report without a peak gives NaN,
    // which is not above -20 and so counts as silence too.
    return Number(/max_volume: (\S+)/.exec(report)?.[1]) > -20;
  };
  return { mic: await hasSound('mic'), system: await hasSound('system') };
}

/** The programs of this desktop whose command line matches. */
function processesOf(pattern: RegExp): number[] {
  // The home folder of this desktop in a program's environment tells its processes from those of
  // another run on the same machine.
  const isOurs = (id: string) =>
    pattern.test(readFileSync(`/proc/${id}/cmdline`, 'utf8')) &&
    readFileSync(`/proc/${id}/environ`, 'utf8').includes(desktop.home);
  // A process may end between the listing and the reading, or not let its environment be read.
  // Such a one counts as not ours.
  return readdirSync('/proc')
    .filter((id) => /^\d+$/.test(id) && attempt(() => isOurs(id), false))
    .map(Number);
}
/**
 * The helpers that have to be gone after a meeting, however it ended.
 */
const SOUND_HELPERS = /Meeting sound|meeting-aec-helper|linux-system-audio-helper/;
/**
 * SIGKILL cannot be caught, so the programs get no chance to say goodbye or tidy up.
 */
const kill = (pattern: RegExp) => {
  for (const id of processesOf(pattern)) process.kill(id, 'SIGKILL');
};

beforeAll(async () => {
  desktop = await startVirtualDesktop({ sound: true });
  // The three texts share none of the words that the patterns look for, so a word found on the
  // wrong side gives away where it leaked from.
  const voices = [
    [
      'question',
      'rms',
      'Good morning everybody. We should talk about the weather and the price of the new house.',
    ],
    ['remark', 'rms', 'The children will travel to the mountains in the summer.'],
    ['answer', 'slt', 'Thank you very much. I will send the letter to the office tomorrow.'],
  ];
  for (const [name, voice = '', text = ''] of voices) {
    await desktop.run('flite', ['-voice', voice, '-t', text, '-o', inHome(`${name}.wav`)]);
  }
  local = await onSmallRecogniser(desktop);
  addEcho(desktop);
});
// Each test launches its own application on the shared desktop. The question mark covers a launch
// that never came about.
afterEach(() => orvane?.quit());
afterAll(() => desktop?.stop());

it('writes both sides down while they speak, none twice, and keeps lines and sound', async () => {
  const meeting = await startMeeting();
  await theySay('question');
  await theySay('remark');
  await userSays();
  await meeting.untilHeard('mic', WORDS.answer);
  // Asks for a word of the question before one of the remark, so the order of the lines is checked
  // as well.
  await meeting.untilHeard('system', /(weather|price|house).*(children|mountains|summer)/);
  await meeting.stop();

  const lines = await storedLines(meeting.noteId);
  expect((await orvane.bridge.getNote(meeting.noteId))?.note_type).toBe('meeting');
  // The microphone hears the loudspeaker too. None of the others' words may be left on the user's
  // side, or they would be written down twice.
  expect(wordsOf(lines, 'mic')).not.toMatch(/morning|weather|price|house|children|mountains|summer/);
  expect(wordsOf(lines, 'system')).not.toMatch(WORDS.answer);
  expect(await keptTracks(meeting.noteId)).toEqual({ mic: true, system: true });
  await expect.poll(() => processesOf(SOUND_HELPERS), PATIENTLY).toEqual([]);
});

/**
 * Each ending leaves an application that runs, started anew or still the same, because the checks
 * afterwards read the note through its bridge.
 */
const endings: Record<string, () => Promise<unknown>> = {
  'the service is killed': async () => orvane.process.kill('SIGKILL') && orvane.ended().then(() => launch()),
  'the browser is killed': async () => {
    // The folder of this run's browser is part of the pattern, so no other Chromium on the machine
    // is hit. The pattern also wants that option right after the program's name.
    await desktop.run('pkill', ['-KILL', '-f', `^[^ ]*chromium --user-data-dir.*${orvane.userData}/browser`]);
    await orvane.ended();
    // It starts again by itself
    await expect.poll(() => runningOn(desktop), PATIENTLY).not.toEqual([]);
    // The application that came back by itself is not the one that orvane stands for. It is ended,
    // and one that the test holds takes its place.
    await endRunning(desktop);
    await launch();
  },
  'the user quits': () => orvane.quit().then(() => launch()),
  'the page is loaded again': async () => (await orvane.window('pill')).reload(),
};

it.each(Object.keys(endings))('has the lines and the sound so far after %s', async (ending) => {
  const { noteId, untilHeard } = await startMeeting();
  await theySay('remark');
  await userSays();
  // Only lines that are stored before the ending can be asked for after it.
  await untilHeard('system', WORDS.remark);
  await endings[ending]?.();
  expect(wordsOf(await storedLines(noteId), 'system')).toMatch(WORDS.remark);
  expect(await keptTracks(noteId)).toEqual({ mic: true, system: true });
  await expect.poll(() => processesOf(SOUND_HELPERS), PATIENTLY).toEqual([]);
});

it('goes on when its sound programs and its speech server are killed', async () => {
  const meeting = await startMeeting();
  await theySay('question');
  await meeting.untilHeard('system', WORDS.question);
  // The id is noted before the kill, so that the wait below can tell a new capture from the old
  // one.
  const [capture] = processesOf(/Meeting sound/);
  kill(/Meeting sound|meeting-aec-helper|whisper-server/);
  // Nothing is said until a new capture is there, as words spoken in between would have no one to
  // record them.
  await expect.poll(() => processesOf(/Meeting sound/).some((id) => id !== capture), PATIENTLY).toBe(true);
  await userSays();
  await theySay('remark');
  await meeting.untilHeard('system', WORDS.remark);
  await meeting.untilHeard('mic', WORDS.answer);
});

it('goes on with the loudspeaker and the microphone of the computer when a headset is unplugged', async () => {
  const pactl = async (...args: string[]) => (await desktop.run('pactl', args)).trim();
  // Loading a module prints its number, which is kept to unload it later. An empty sink plays the
  // earphones, and a second source on the microphone's pipe plays the headset's microphone.
  const headset = [
    await pactl('load-module', 'module-null-sink', 'sink_name=earphones', 'norewinds=1'),
    await pactl('load-module', 'module-remap-source', 'master=vmicpipe.monitor', 'source_name=headset'),
  ];
  await pactl('set-default-sink', 'earphones');
  await pactl('set-default-source', 'headset');
  // A source is RUNNING while some program records from it, and the list has its columns parted by
  // tabs. This shows which device the recording really uses.
  const untilHeardFrom = (source: string) =>
    expect
      .poll(() => pactl('list', 'short', 'sources'), PATIENTLY)
      .toMatch(new RegExp(`\\t${source}\\t.*RUNNING`));
  const meeting = await startMeeting();
  // The sound of the others is taken from the monitor of the loudspeaker in use, so the recording
  // has to start on the earphones for the change to mean anything.
  await untilHeardFrom('earphones.monitor');
  // Unloading both modules makes the devices vanish in the middle of the recording, as pulling a
  // plug does.
  for (const module of headset) await pactl('unload-module', module);
  await pactl('set-default-sink', 'vspeaker');
  await pactl('set-default-source', 'vmic');
  await untilHeardFrom('vmic');
  await userSays();
  await theySay('remark');
  await meeting.untilHeard('system', WORDS.remark);
  await meeting.untilHeard('mic', WORDS.answer);
  expect(await meeting.heard('system')).not.toMatch(WORDS.answer);
});

it('comes back after its streaming provider was out of reach, with what was said meanwhile', async () => {
  const provider = await startProviderServer();
  onTestFinished(provider.stop);
  const meeting = await startMeeting({
    env: { ...provider.env, OPENAI_API_KEY: KEYS.openai },
    settings: { meetingTranscriptionMode: 'providers', meetingCloudTranscriptionProvider: 'openai' },
  });
  // One connection for each side of the conversation.
  await expect.poll(() => provider.sessions).toHaveLength(2);
  // The refusals are lined up before the open connections are cut. The other way round, a quick
  // new attempt could get through.
  for (let refusals = 0; refusals < 4; refusals++) provider.serveNext(({ socket }) => socket.terminate());
  for (const { socket } of provider.sessions) socket.terminate();
  provider.world.heard = 'The children will travel to the mountains in the summer.';
  await theySay('remark');
  // The first word of the sentence shows that a new connection is up and has been given sound.
  await expect.poll(async () => (await meeting.state()).systemPartial, PATIENTLY).toBe('The');
  await meeting.stop();
  // Compared as a whole, so a sentence that arrived twice would fail.
  expect(await meeting.heard('system')).toBe(provider.world.heard.toLowerCase());
  const pass = () => orvane.bridge.getMeetingAudioStatus(meeting.noteId);
  await expect.poll(async () => (await pass()).reprocessedAt, AFTER_THE_PASS).toBeTruthy();
  // On a busy machine some sound goes to the lost connection, and the pass looks for words that are missing
  const heard = wordsOf(await storedLines(meeting.noteId), 'system');
  // The match returns each hit in order, so this wants all three words, once each. A pass that
  // added lines already there would show up as repeats.
  expect(heard.match(/children|mountains|summer/g)).toEqual(['children', 'mountains', 'summer']);
});

it('records without its provider, says so, and has the words written down from the sound', async () => {
  const provider = await startProviderServer();
  // Started for its address and stopped at once, so the application is sent to a place where
  // nothing answers.
  await provider.stop();
  const meeting = await startMeeting({
    env: { ...provider.env, OPENAI_API_KEY: KEYS.openai },
    settings: { meetingTranscriptionMode: 'providers', meetingCloudTranscriptionProvider: 'openai' },
  });
  // The meeting has to go on recording while it reports the reason for the missing lines.
  await expect
    .poll(async () => (await meeting.state()).linesMissing, PATIENTLY)
    .toEqual({ reason: 'no-connection' });
  await theySay('remark');
  await userSays();
  await meeting.stop();
  const written = async (side: string) => wordsOf(await storedLines(meeting.noteId), side);
  // No line could be written during the meeting, so these words can come only from the recorded
  // sound.
  await expect.poll(() => written('system'), AFTER_THE_PASS).toMatch(WORDS.remark);
  expect(await written('mic')).toMatch(WORDS.answer);
});
