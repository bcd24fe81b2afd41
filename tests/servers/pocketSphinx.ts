import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  closeSync,
  existsSync,
  mkdtempSync,
  openSync,
  readFileSync,
  rmSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { delay } from '../../src/shared/async/delay.ts';
import { SerialQueue } from '../../src/shared/async/serialQueue.ts';

export interface Word {
  text: string;
  /** In seconds. */
  start: number;
  end: number;
}

const MODEL = '/usr/share/pocketsphinx/model/en-us';
const FRAMES_PER_SECOND = 100;

/**
 * A recogniser that keeps its model loaded: it reads the names of recordings from a pipe for as long as it lives.
 * English only.
 */
export class PocketSphinx {
  readonly #folder = mkdtempSync(join(tmpdir(), 'small-recogniser-'));
  readonly #answers = join(this.#folder, 'answers');
  readonly #process: ChildProcess;
  readonly #names: number;
  readonly #queue = new SerialQueue();
  #count = 0;

  constructor() {
    const names = join(this.#folder, 'names');
    execFileSync('mkfifo', [names]);
    this.#process = spawn(
      'pocketsphinx_batch',
      [
        ...['-hmm', `${MODEL}/en-us`, '-lm', `${MODEL}/en-us.lm.bin`, '-dict', `${MODEL}/cmudict-en-us.dict`],
        ...['-adcin', 'yes', '-adchdr', '44', '-cepdir', this.#folder, '-cepext', '.wav'],
        ...['-ctl', names, '-hypseg', this.#answers, '-logfn', '/dev/null'],
        // A quarter faster, with the same words.
        ...['-cmn', 'batch', '-maxhmmpf', '5000'],
      ],
      { stdio: 'ignore' },
    );
    // Opened for both ways, so that neither side waits for the other.
    this.#names = openSync(names, 'r+');
  }

  /** Takes a WAV file of 16 kHz, one channel and 16 bits. */
  recognise(wav: Uint8Array): Promise<Word[]> {
    return this.#queue.run(async () => {
      const name = `${++this.#count}`;
      const recording = join(this.#folder, `${name}.wav`);
      writeFileSync(recording, wav);
      writeSync(this.#names, `${name}\n`);
      try {
        return wordsOf(await this.#answerTo(name));
      } finally {
        rmSync(recording, { force: true });
      }
    });
  }

  async stop(): Promise<void> {
    if (this.#process.kill('SIGKILL')) await once(this.#process, 'exit');
    closeSync(this.#names);
    rmSync(this.#folder, { recursive: true, force: true });
  }

  async #answerTo(name: string): Promise<string> {
    while (this.#process.exitCode === null) {
      const lines = existsSync(this.#answers) ? readFileSync(this.#answers, 'utf8').split('\n') : [];
      const answer = lines.slice(0, -1).find((line) => line.startsWith(`${name} `));
      if (answer) return answer;
      await delay(10);
    }
    throw new Error('The recogniser has ended. Are pocketsphinx and pocketsphinx-en-us installed?');
  }
}

/** A line holds a head, then for each word its first frame, two scores and its text, then the last frame. */
function wordsOf(line: string): Word[] {
  const fields = line.slice(line.indexOf(' L ')).trim().split(/\s+/).slice(2);
  const secondsAt = (index: number) => Number(fields[index]) / FRAMES_PER_SECOND;
  return fields
    .map((text, index) => ({
      text: text.replace(/\(\d+\)$/, ''),
      start: secondsAt(index - 3),
      end: secondsAt(index + 1),
    }))
    .filter(({ text }, index) => index % 4 === 3 && /^[a-z]/i.test(text));
}
