/*
 * Runs the installed recogniser as a child process on a local port and posts it audio as a whisper
 * client would. Recordings are made on the spot with flite and ffmpeg in a temporary folder, which
 * goes away with the server at the end.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { installSmallRecogniser } from './installSmallRecogniser.ts';

/**
 * Between 14000 and 17999, so that test processes running side by side seldom meet: process 5000
 * gets 15000.
 */
const port = 14_000 + (process.pid % 4000);
let folder: string;
let server: ChildProcess;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'small-recogniser-test-'));
  const program = await installSmallRecogniser(folder);
  server = spawn(program, ['--model', 'any.bin', '--host', '127.0.0.1', '--port', String(port)], {
    stdio: 'inherit',
  });
  // The fetch rejects until the server listens. After that any answer will do, even the 404 that
  // this path gets.
  await vi.waitFor(() => fetch(`http://127.0.0.1:${port}/`));
});
afterAll(async () => {
  server.kill();
  await once(server, 'exit');
  rmSync(folder, { recursive: true });
});

async function hear(path: string, fields: Record<string, string> = {}) {
  const form = new FormData();
  form.set('file', new Blob([readFileSync(path)]));
  for (const [name, value] of Object.entries(fields)) form.set(name, value);
  return (await fetch(`http://127.0.0.1:${port}/inference`, { method: 'POST', body: form })).json();
}
const make = (name: string, program: string, ...args: string[]) => {
  const path = join(folder, name);
  execFileSync(
    program,
    args.map((arg) => (arg === '<file>' ? path : arg)),
    { stdio: 'ignore' },
  );
  return path;
};

test('writes down what is spoken to it, and nothing for silence', async () => {
  const sentence = 'We will open the window and read the first page of the book.';
  const speech = make('speech.wav', 'flite', '-voice', 'rms', '-t', sentence, '-o', '<file>');
  const webm = make('speech.webm', 'ffmpeg', '-i', speech, '-c:a', 'libopus', '<file>');
  // WebM is not what the recogniser takes, so this goes through the server's conversion too.
  expect(await hear(webm)).toEqual({ text: ` ${sentence}` });
  const { segments } = await hear(speech, { response_format: 'verbose_json' });
  // With a precision of 0, anything less than half a second from 2.9 passes.
  expect(segments[0].words.at(-1)).toMatchObject({ word: ' book', start: expect.closeTo(2.9, 0) });

  const silence = make('silence.wav', 'ffmpeg', '-f', 'lavfi', '-i', 'anullsrc', '-t', '1', '<file>');
  expect(await hear(silence)).toEqual({ text: '' });
});
