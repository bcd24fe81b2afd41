import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { deferred } from '../../../shared/async/deferred.ts';
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { ProcessUploadOptions, ProcessUploadResult } from '../../../shared/bridge/audioFiles.ts';
import type { TranscriptSegment } from '../../../shared/bridge/meetingRecords.ts';
import { codedError } from '../../../shared/codedError.ts';
import { sqliteDatetime } from '../../../shared/notes/noteWhen.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import { AudioPaths } from '../../core/hub/audioPaths.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { createUploadCancelRegistry } from '../../core/hub/uploadCancelRegistry.ts';
import { openMeetingAudio } from '../../meetings/archive/openMeetingAudio.ts';
import { readStage } from '../../meetings/pass/stageCache.ts';
import { scratchFolder } from '../../meetings/testing/madeAudio.ts';
import { storageTestBed } from '../../storage/testing/storageTestBed.ts';
import { RunningWork } from '../runningWork.ts';
import { privateTemp } from '../testing/privateTemp.ts';
import type { FileAnswer } from './trackTranscription.ts';
import { registerUploadChannels } from './uploadChannels.ts';
import type { UploadNeeds } from './uploadNeeds.ts';

const leftovers = privateTemp();
const bed = storageTestBed();

const SETTINGS = {
  useLocalWhisper: true,
  localTranscriptionProvider: 'whisper',
  whisperModel: 'base',
  parakeetModel: '',
  cohereModel: 'transcribe',
  cloudTranscriptionProvider: 'openai',
  cloudTranscriptionBaseUrl: '',
  cloudTranscriptionModel: 'whisper-1',
  language: 'en',
};
const CLOUD = { transcription: { ...SETTINGS, useLocalWhisper: false } };
const WORDS = Array.from({ length: 24 }, (_, index) => ({
  word: index < 12 ? 'one' : 'two',
  start: index,
  end: index + 0.5,
}));
const TURNS = [
  { start: 0, end: 11.8, speaker: 'speaker_4' },
  { start: 11.8, end: 24, speaker: 'speaker_2' },
];

interface HearingOptions {
  signal: AbortSignal;
  onHeard?(part: number): void;
}

function setUp() {
  const folder = scratchFolder();
  const filePath = join(folder, 'Team talk.mp3');
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'sine=440:d=24', '-ar', '8000', filePath]);
  const { hub, call, callFrom, pushed } = fakeHub();
  const archive = openMeetingAudio(bed);
  const work = new RunningWork();
  const fakes = {
    transcribe: vi.fn(async (_id: string, _wav: string, options: HearingOptions) => {
      options.onHeard?.(0.5);
      return { words: WORDS };
    }),
    diarize: vi.fn(async () => ({ segments: TURNS })),
    transcribeFile: vi.fn(
      async (_request: object): Promise<FileAnswer> => ({ success: true, text: 'Just text' }),
    ),
    requestNoteAutoTitle: vi.fn(),
    namesChanged: vi.fn(),
    enqueueReprocessRequest: vi.fn(() => ({ success: true })),
  };
  const listEngines = () => [
    { id: 'whisper:base', downloaded: true },
    { id: 'whisper:large', downloaded: false, unavailableReason: 'not-downloaded' },
    { id: 'cohere:transcribe', downloaded: true, unavailableReason: 'no-word-timings' },
  ];
  const postMeeting = {
    ...fakes,
    engines: { listEngines, canRunPass: () => true, canTellSpeakers: () => true, runs: async () => fakes },
    queue: { chain: new SerialQueue(), holds: () => false },
    requests: fakes,
    playback: { prepare: vi.fn() },
    transcribeLocalFile: async () => ({ success: true, text: 'Untimed' }),
  };
  registerUploadChannels({
    ...bed,
    ...fakes,
    hub,
    archive,
    work,
    audioPaths: new AudioPaths([folder]),
    uploadCancels: createUploadCancelRegistry(),
    effects: { writeCopies: vi.fn(), tellUpdated: vi.fn() },
    meetings: { postMeeting, isNoteRecording: () => false },
    speakers: {
      naming: { matchNoteSpeakerProfilesNow: vi.fn() },
      embedder: () => async () => new Float32Array(512).fill(1),
    },
    cloudSpeech: fakes,
  } as unknown as UploadNeeds);
  const upload = (changes: { [Field in keyof ProcessUploadOptions]?: unknown } = {}) =>
    callFrom({} as ShellWindow, 'processUpload', {
      ...{ filePath, sourceName: 'Team talk.mp3', requestId: 'one', folderId: null, preserveTitle: false },
      ...{ diarization: { enabled: true }, transcription: SETTINGS, ...changes },
    }) as Promise<ProcessUploadResult>;
  const remains = () => [
    ...leftovers(),
    ...bed.database.notes.getAllNoteIdsIncludingDeleted(),
    ...(existsSync(archive.root) ? readdirSync(archive.root) : []),
  ];
  const { queue } = postMeeting;
  return { ...fakes, folder, filePath, archive, work, queue, upload, call, pushed, remains };
}

const voicesOf = ({ note }: ProcessUploadResult) =>
  (JSON.parse(note?.transcript ?? '[]') as TranscriptSegment[]).map(({ speaker, text }) => [
    speaker,
    text.slice(0, 9),
  ]);

it('saves a note with its voices and its audio, also when what follows the save fails', async () => {
  const { upload, archive, pushed, namesChanged, requestNoteAutoTitle } = setUp();
  namesChanged.mockImplementation(() => expect.fail('No labels today'));
  const result = await upload({ diarization: { enabled: true, numSpeakers: 2 } });

  expect(result).toMatchObject({
    success: true,
    durationSeconds: 24,
    note: {
      id: 1,
      title: 'Team talk',
      auto_title: 'Team talk',
      note_type: 'upload',
      source_file: 'Team talk.mp3',
      expected_speaker_count: 2,
    },
  });
  expect(voicesOf(result)).toEqual([
    ['speaker_0', 'one one o'],
    ['speaker_1', 'two two t'],
  ]);
  expect(bed.database.speakers.getNoteSpeakerEmbeddings(1)).toHaveLength(2);
  const meta = archive.read(1);
  expect(meta).toMatchObject({
    pipeline: { engineId: 'whisper:base', numSpeakers: 2 },
    sessions: [{ source: 'upload' }],
  });
  // The first word is spoken at its very beginning
  expect(result.note?.created_at).toBe(
    sqliteDatetime(new Date(meta?.sessions[0]?.startedAt ?? 0).toISOString()),
  );
  expect(readStage(meta?.sessions[0]?.dir ?? '', 'words', 'system')?.words).toHaveLength(24);
  expect(pushed.map(([name, payload]) => Object(payload).percent ?? name)).toEqual([
    5,
    5,
    20,
    40,
    60,
    80,
    95,
    'onNoteAdded',
  ]);
  expect([archive.unprocessedNoteIds(), leftovers(), requestNoteAutoTitle.mock.calls]).toEqual([
    [],
    [],
    [[1, 'reprocessed']],
  ]);
});

const piece = (speaker: string, start: number, end = start + 1) => ({ text: speaker, speaker, start, end });

it.each<[string, Partial<FileAnswer>, unknown[], true | undefined]>([
  ['text alone', { text: 'Just text' }, [[undefined, 'Just text']], true],
  [
    'a piece without length',
    { text: 'All', segments: [piece('A', 0), piece('B', 2, 2)] },
    [[undefined, 'All']],
    true,
  ],
  [
    'timed pieces',
    { segments: [piece('A', 1), piece('B', 20)] },
    [
      ['speaker_0', 'A'],
      ['speaker_1', 'B'],
    ],
    undefined,
  ],
  [
    'its own speakers',
    { diarized: true, segments: [piece('B', 0), piece('A', 2), piece('B', 4)] },
    [
      ['speaker_0', 'B'],
      ['speaker_1', 'A'],
      ['speaker_0', 'B'],
    ],
    undefined,
  ],
])('takes %s from a provider', async (_name, answer, lines, warning) => {
  const { upload, transcribeFile, filePath } = setUp();
  transcribeFile.mockResolvedValue({ success: true, ...answer });
  const result = await upload(CLOUD);
  expect([voicesOf(result), result.diarizationWarning]).toEqual([lines, warning]);
  expect(transcribeFile.mock.lastCall?.[0]).toMatchObject({
    filePath,
    diarize: true,
    timestamps: true,
  });
});

it('waits for no other pass where a provider does all the work, and nobody could tell speakers apart', async () => {
  const { upload, queue } = setUp();
  void queue.chain.run(() => deferred<void>().promise);
  for (const enabled of [false, true])
    expect(await upload({ ...CLOUD, diarization: { enabled } })).toMatchObject({ text: 'Just text' });
});

it('goes on without speakers when the diarizer fails, or the engine times no words', async () => {
  const { upload, diarize } = setUp();
  diarize.mockRejectedValue(new Error('Out of memory'));
  expect(await upload({ preserveTitle: true })).toMatchObject({
    diarizationWarning: true,
    note: { title: 'Team talk.mp3', auto_title: null },
  });
  const untimed = await upload({
    transcription: { ...SETTINGS, localTranscriptionProvider: 'cohere' },
    diarization: { enabled: false },
  });
  expect([untimed.text, untimed.diarizationWarning]).toEqual(['Untimed', undefined]);
});

it('keeps what was heard when its folder is deleted meanwhile', async () => {
  const { upload, transcribe } = setUp();
  const { containers } = bed.database;
  const folderId = containers.createFolder('Talks').folder?.id ?? 0;
  transcribe.mockImplementation(async () => {
    containers.deleteFolder(folderId);
    return { words: WORDS };
  });
  const { note } = await upload({ folderId });
  expect(containers.getLiveFolder(note?.folder_id ?? 0)?.name).toBe('Personal');
});

it('refuses what is wrong, and leaves nothing', async () => {
  const { upload, folder, filePath, remains, transcribeFile, transcribe, archive } = setUp();
  const playlist = join(folder, 'list.mp3');
  writeFileSync(
    playlist,
    `#EXTM3U\n#EXT-X-TARGETDURATION:24\n#EXT-X-MEDIA-SEQUENCE:0\n#EXTINF:24,\n${filePath}\n#EXT-X-ENDLIST\n`,
  );
  transcribeFile.mockResolvedValue({
    success: false,
    error: 'No key',
    code: 'API_KEY_MISSING',
    messageKey: 'a.key',
  });
  const INVALID = { error: 'Invalid upload options', code: 'INVALID_UPLOAD' };
  for (const [changes, failure] of [
    [{ diarization: { enabled: true, numSpeakers: 2.5 } }, INVALID],
    [{ diarization: { enabled: true, numSpeakers: 9 } }, INVALID],
    [{ folderId: undefined }, INVALID],
    [{ filePath: 'talk.mp3' }, INVALID],
    [{ transcription: { ...SETTINGS, language: undefined } }, INVALID],
    [{ filePath: '/etc/passwd' }, { error: 'File path not allowed', code: 'INVALID_UPLOAD' }],
    [{ filePath: folder }, { error: 'File path not allowed', code: 'INVALID_UPLOAD' }],
    [
      { filePath: playlist },
      { error: 'Unable to decode uploaded audio', messageKey: 'notes.upload.noAudio' },
    ],
    [
      { transcription: { ...SETTINGS, whisperModel: 'large' } },
      {
        error: 'Selected upload engine unavailable: whisper:large',
        messageKey: 'notes.upload.modelUnavailable',
      },
    ],
    [{ folderId: 99 }, { error: 'Folder not found', messageKey: 'notes.mutationErrors.folderNotFound' }],
    [CLOUD, { error: 'No key', code: 'API_KEY_MISSING', messageKey: 'a.key' }],
  ] as const) {
    expect(await upload(changes)).toEqual({ success: false, ...failure });
  }
  transcribe.mockRejectedValueOnce(new Error('ffmpeg exited 1: No space left on device'));
  expect((await upload()).messageKey).toBe('notes.upload.diskFull');
  // That of a local server speaks of no address.
  transcribe.mockRejectedValueOnce(codedError('socket hang up', { code: 'ECONNRESET' }));
  expect(await upload()).toEqual({
    success: false,
    error: 'socket hang up',
    messageKey: 'models.errors.stopped',
  });
  transcribe.mockResolvedValueOnce({ words: [] });
  expect((await upload()).error).toBe('No speech in uploaded audio');
  vi.spyOn(archive, 'markReprocessed').mockReturnValue(false);
  expect([(await upload()).error, remains()]).toEqual(['Unable to finalize upload archive', []]);
});

it.each(['a cancel', 'a quit'])('ends a running and a waiting job at %s', async (end) => {
  const { upload, call, work, transcribe, remains } = setUp();
  const hearing = deferred<void>();
  transcribe.mockImplementation((_id, _wav, { signal }) => {
    hearing.resolve();
    return new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
  });
  const jobs = [upload(), upload({ requestId: 'two' })];
  await hearing.promise;
  expect((await upload()).code).toBe('UPLOAD_BUSY');
  if (end === 'a quit') await work.stop();
  else
    expect(['two', 'one', 'none'].map((id) => Object(call('cancelUploadTranscription', id)).success)).toEqual(
      [true, true, false],
    );
  expect((await Promise.all(jobs)).map(({ code }) => code)).toEqual(['UPLOAD_CANCELLED', 'UPLOAD_CANCELLED']);
  expect([transcribe.mock.calls.length, remains()]).toEqual([1, []]);
});

it.each([
  [
    { engineId: 'whisper:base', language: 'pt-BR', end: 24.4 },
    { redo: { words: false, speakers: true }, engineId: 'whisper:base', language: 'pt-BR' },
  ],
  [
    { engineId: 'whisper:base', end: 25 },
    { redo: { words: true, speakers: true }, engineId: 'whisper:base' },
  ],
  [{ engineId: 'whisper:large', language: 'Portuguese', end: 2 }, { redo: { words: true, speakers: true } }],
])(
  'attaches audio to an upload note once, and asks for its pass: %j',
  async ({ end, ...options }, request) => {
    const { call, filePath, enqueueReprocessRequest } = setUp();
    const { notes } = bed.database;
    const [{ id }, typed] = [notes.saveNote('Talk', '', 'upload').note, notes.saveNote('Typed', '').note];
    notes.updateNote(id, { expected_speaker_count: 12 });
    const attach = (noteId: number) =>
      call('attachUploadAudio', noteId, filePath, { ...options, segments: [{ text: 'Hi', start: 1, end }] });
    expect(await Promise.all([attach(id), attach(id), attach(typed.id)])).toEqual([
      { success: true, durationSeconds: 24 },
      { success: false, error: 'Note is busy' },
      { success: false, error: 'Upload note not found' },
    ]);
    expect(await attach(id)).toEqual({ success: false, error: 'Upload audio is already attached' });
    expect(enqueueReprocessRequest.mock.calls).toEqual([[id, { ...request, numSpeakers: 8 }]]);
  },
);
