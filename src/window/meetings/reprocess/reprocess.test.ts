/*
 * Checks the reprocess helpers through their index and against the real English texts, so a wrong
 * key shows up as a wrong sentence. Most of the engine cases share ENGINES, in which three engines
 * are usable and whisper:tiny is not downloaded. The request test goes through localStorage and
 * expects no remembered engine after its first, refused request, so nothing that runs before it in
 * this environment may store one.
 */
import { expect, test } from 'vitest';
import texts from '../../../locales/en/translation/reprocess.json';
import type { MeetingPipelineInfo, ReprocessEngine } from '../../../shared/bridge/postMeetingRecords.ts';
import type { Translate } from '../../../shared/translate.ts';
import * as model from './index.ts';

/**
 * Walks the JSON along the dotted key and fills in the {{name}} places. Object(level) lets a
 * missing branch end in the text "undefined" instead of an exception.
 */
const translate: Translate = (key, values = {}) =>
  String(key.split('.').reduce((level, name) => Object(level)[name], texts)).replace(
    /{{(\w+)}}/g,
    (_, name) => String(values[name]),
  );

/**
 * Usable unless the second argument says otherwise. The label Listed comes out only where the id
 * has no fixed name, as with fluid:built-in.
 */
const engine = (id: string, more: Partial<ReprocessEngine> = {}): ReprocessEngine => ({
  id,
  provider: 'whisper',
  model: '',
  label: 'Listed',
  downloaded: true,
  wordTimings: true,
  ...more,
});
const ENGINES = [
  engine('fluid:built-in'),
  engine('whisper:base'),
  engine('whisper:large'),
  engine('whisper:tiny', { downloaded: false, unavailableReason: 'not-downloaded' }),
];

test('the menu names each engine, the current one, and why one cannot be picked', () => {
  const options = model.reprocessEngineOptions(ENGINES, 'whisper:tiny', translate);
  expect(
    options.map((option) => [model.reprocessEngineOptionLabel(option, translate), option.disabled]),
  ).toEqual([
    ['Listed', false],
    ['Whisper Base', false],
    ['Whisper Large', false],
    ['Whisper Tiny · Current · Not downloaded', true],
  ]);
  // No list is passed here, so the labels come from the fixed tables and the id itself, and an
  // empty id gives null.
  expect(
    ['whisper:large-v2', 'nvidia:parakeet-tdt-0.6b-v3', 'plain', ''].map((id) =>
      model.reprocessEngineLabel(id),
    ),
  ).toEqual([...['Whisper large-v2', 'Parakeet TDT 0.6B', 'plain', null]]);
});

// The second row has a last run that cannot be used and shows that the configured engine beats the
// remembered one. In the third the configured engine is not in the list, and the last row falls
// back to the first usable engine.
test.each([
  ['whisper:base', 'fluid:built-in', 'whisper:large', 'whisper:base'],
  ['whisper:tiny', 'whisper:base', 'whisper:large', 'whisper:large'],
  [null, 'whisper:base', 'gone:model', 'whisper:base'],
  [null, null, null, 'fluid:built-in'],
])(
  'after a run with %s, remembering %s and set to %s, the dialog starts with %s',
  (last, remembered, configured, picked) => {
    expect(model.pickReprocessEngine(ENGINES, last, remembered, configured)).toBe(picked);
  },
);

// The first two rows also fix the order of the checks: missing audio is named before a running
// recording, and that before an empty choice.
test.each<[Partial<MeetingPipelineInfo>, object, string | null]>([
  [{ hasAudio: false, recording: true }, {}, 'There’s no saved recording'],
  [{ recording: true }, {}, 'Stop the recording first.'],
  [{ coverage: { ok: false, reason: 'missing-mic-track' } }, {}, 'The microphone recording is incomplete'],
  [{ coverage: { ok: false, reason: 'system-hole' } }, {}, 'The meeting audio is incomplete'],
  [{}, {}, 'Pick words, speakers or both.'],
  [{}, { words: true }, 'No downloaded model'],
  [{}, { speakers: true }, null],
])('a note with %j redoing %j is held back by: %s', (info, redo, text) => {
  // The engine id is null throughout, which holds back a request for words but not one for
  // speakers alone.
  const key = model.reprocessBlockingKey({ hasAudio: true, ...info } as MeetingPipelineInfo, redo, null);
  expect(key && translate(key)).toEqual(text && expect.stringContaining(text));
});

test('a request holds only what is redone, and its engine is remembered once it is accepted', async () => {
  const choices = {
    engineId: 'whisper:base',
    diarizerId: 'fluid:d',
    numSpeakers: null,
    preferredLanguage: ' de ',
  };
  // Words are not redone, so the engine is left out, and auto adds no language. The null speaker
  // count stays in, as it stands for detection.
  expect(
    model.buildReprocessRequest({ ...choices, redo: { speakers: true }, preferredLanguage: 'auto' }),
  ).toEqual({
    redo: { words: false, speakers: true },
    diarizerId: 'fluid:d',
    numSpeakers: null,
  });
  // Now the diarizer and the speaker count have to drop out, and " de " has to be sent as "de".
  const words = { ...choices, redo: { words: true } };
  const refusal = await model.sendReprocessRequest(
    async () => ({ success: false, reason: 'not-downloaded' }),
    words,
  );
  // The refusal must not store whisper:base, so nothing is remembered at this point.
  expect([translate(refusal ?? ''), model.readRememberedReprocessEngine()]).toEqual([
    'Download this model first.',
    null,
  ]);

  const sent: unknown[] = [];
  await model.sendReprocessRequest(async (request) => {
    sent.push(request);
    return { success: true, queued: true };
  }, words);
  expect(sent).toEqual([
    { redo: { words: true, speakers: false }, engineId: 'whisper:base', language: 'de' },
  ]);
  expect(model.readRememberedReprocessEngine()).toBe('whisper:base');
});

// A single session adds nothing to the text. The index counts from zero, so 1 of 3 reads as
// session 2 of 3.
test.each([
  [{ state: 'queued' }, 'Waiting to reprocess…'],
  [{ state: 'running' }, 'Reprocessing the recording…'],
  [{ state: 'running', stage: 'diarizing', sessionIndex: 0, sessionCount: 1 }, 'Finding speakers…'],
  [
    {
      state: 'running',
      stage: 'transcribing',
      engineId: 'qwen:qwen3-asr-0.6b',
      sessionIndex: 1,
      sessionCount: 3,
    },
    'Transcribing with Qwen3-ASR 0.6B… · session 2 of 3',
  ],
] as const)('%j reads %s', (event, text) => {
  expect(model.reprocessStageLabel({ noteId: 1, ...event }, translate)).toBe(text);
});

// In the third row the event says busy: null, and that unlocks the transcript although the status
// still reports reprocessing.
test.each([
  [{ isRecording: true, event: { state: 'running' } }, null],
  [{ isRecording: false, event: { state: 'running' } }, 'running'],
  [
    { isRecording: false, event: { state: 'running', busy: null }, audioStatus: { reprocessing: true } },
    null,
  ],
  [{ isRecording: false, audioStatus: { reprocessing: true } }, 'queued'],
] as const)('with %j the lock shown is %s', (facts, lock) => {
  expect(model.resolveTranscriptBusyState(facts)).toBe(lock);
});
