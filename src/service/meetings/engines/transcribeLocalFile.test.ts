/*
 * Runs transcribeLocalFile on a tone of 290 seconds that a real ffmpeg writes once for the whole
 * suite. The engine is a fake: it gives scripted answers in order and notes how many seconds of
 * sound each call got, so a test can check both the joined answer and the cutting.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import type { LocalTranscriptionResult } from '../../speech/localTranscriptionResult.ts';
import { type LocalFileNeeds, transcribeLocalFile } from './transcribeLocalFile.ts';

const folder = mkdtempSync(join(tmpdir(), 'orvane-test-'));
const talk = join(folder, 'talk.flac');
const hum = ['-f', 'lavfi', '-i', 'sine=sample_rate=8000:duration=290'];
// The 5000 characters of metadata are more than the 4096 bytes that wavOnDisk reads as a header,
// so the tests depend on decodeToWav leaving metadata out.
execFileSync('ffmpeg', ['-loglevel', 'error', ...hum, '-metadata', `comment=${'x'.repeat(5000)}`, talk]);
afterAll(() => rmSync(folder, { recursive: true }));

const SILENCE = { success: false, code: 'NO_SPEECH_DETECTED', message: 'No audio detected' } as const;
const BROKEN = { success: false, error: 'invalid_response', message: 'Broken' } as const;
const said = (text: string) => ({ success: true, text }) as const;

async function transcribe(file: string, answers: readonly LocalTranscriptionResult[]) {
  const seconds: number[] = [];
  // push returns the new length, so less one it is the index of this call's answer. Behind 44
  // bytes of header come 32,000 bytes a second.
  const transcribeLocalParakeet = async (wav: Uint8Array) =>
    answers[seconds.push((wav.length - 44) / 32_000) - 1];
  const needs = { parakeet: { transcribeLocalParakeet } } as unknown as LocalFileNeeds;
  return { answer: await transcribeLocalFile(file, { provider: 'nvidia' }, needs), seconds };
}

it('gives an engine all of a long file, two minutes at a time', async () => {
  const { answer, seconds } = await transcribe(talk, [said('One'), SILENCE, said('two')]);
  expect(answer).toEqual(said('One two'));
  expect(Math.max(...seconds)).toBeLessThanOrEqual(120);
  expect(seconds.reduce((sum, length) => sum + length)).toBeCloseTo(290);
});

it.each([
  [[SILENCE, SILENCE, SILENCE], SILENCE],
  [[said('One'), BROKEN, said('two')], BROKEN],
])('answers %j with %j', async (answers, whole) => {
  expect((await transcribe(talk, answers)).answer).toEqual(whole);
});

it('says so when a file is no audio', async () => {
  await expect(transcribe(import.meta.filename, [])).rejects.toThrow('holds no audio');
});
