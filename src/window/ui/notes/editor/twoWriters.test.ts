import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { joinTexts } from '../../../../shared/notes/joinTexts.ts';
import { madeNote } from '../../../../shared/notes/testing/madeNote.ts';
import { NoteDrafts } from '../../../notes/noteDraft.ts';
import { TextSession } from './textSession.ts';

/** Two people often begin with the same words. */
const SENTENCES = [
  'The price stays until May',
  'The printer needs two days',
  'Tom calls the printer',
  'We meet again on Friday',
  'We agreed on May',
  'We',
];
const MEETING_MS = 180_000;

type Random = (least: number, most: number) => number;

function randomFrom(seed: number): Random {
  let state = seed * 7919;
  return (least, most) => {
    state = (state * 48_271) % 2_147_483_647;
    return least + (state % (most - least + 1));
  };
}

/** Somebody's page, and a service that takes its time to answer. */
class Writer {
  readonly typed: string[] = [];
  readonly overruled: string[] = [];
  stored: string;
  readonly #cloud: { text: string };
  readonly #random: Random;
  readonly #drafts: NoteDrafts;
  readonly #session: TextSession;
  #row;
  #synced: string;

  constructor(cloud: { text: string }, random: Random) {
    this.#cloud = cloud;
    this.#random = random;
    this.stored = cloud.text;
    this.#synced = cloud.text;
    this.#row = madeNote({ id: 1, content: cloud.text });
    this.#drafts = new NoteDrafts({
      write: (_id, { content = '' }, over = '') => this.#save(content, over),
      rowOf: () => this.#row,
      warn: () => expect.unreachable(),
    });
    this.#session = new TextSession(cloud.text, {
      label: '',
      wayOut: '',
      onLoss: () => undefined,
      onChange: (text) => this.#drafts.edit(1, 'content', text),
    });
    const { view } = this.#session.editor;
    document.body.append(view.dom);
    view.focus();
    // Each has a window of his own
    view.hasFocus = () => true;
  }

  #wait(least: number, most: number): Promise<void> {
    return new Promise((resolve) => void setTimeout(resolve, this.#random(least, most)));
  }

  async #save(text: string, over: string) {
    await this.#wait(25, 75);
    const content = joinTexts(over, text, this.stored).text;
    this.#store(content);
    await this.#wait(25, 75);
    return { success: true, note: { ...this.#row, content } };
  }

  #store(content: string): void {
    this.stored = content;
    const tell = () => {
      this.#row = { ...this.#row, content };
      this.overruled.push(...Object.values(this.#drafts.hear(this.#row)));
      this.#session.show(this.#drafts.textsOf(1)?.content ?? content);
    };
    setTimeout(tell, 76);
  }

  sync(): void {
    const { text, isLost } = joinTexts(this.#synced, this.stored, this.#cloud.text);
    if (isLost) this.overruled.push(this.#cloud.text);
    this.#cloud.text = text;
    this.#synced = text;
    if (text !== this.stored) this.#store(text);
  }

  async syncAgain(): Promise<void> {
    while (Date.now() < MEETING_MS) {
      await this.#wait(6000, 10_000);
      this.sync();
    }
  }

  /** Below the line that he has written last, or below all. */
  async write(first: number): Promise<void> {
    const { editor } = this.#session;
    for (let number = first; Date.now() < MEETING_MS; number += 2) {
      await this.#wait(1000, 12_000);
      if (number === first || this.#random(0, 2) === 0) {
        let end = 0;
        editor.state.doc.descendants((node, place) => {
          if (node.isText) end = place + node.nodeSize;
        });
        editor.commands.setTextSelection(end);
      }
      editor.commands.keyboardShortcut('Enter');
      await this.#wait(0, 3000);
      const sentence = `${SENTENCES[this.#random(0, SENTENCES.length - 1)]} (${number}).`;
      this.typed.push(sentence);
      for (const letter of sentence) {
        editor.commands.insertContent(letter);
        await this.#wait(60, 250);
      }
    }
  }
}

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

/** These tell whether a page knows what its service has joined. */
const SEEDS = [3, 13];

it.each(
  SEEDS.flatMap((seed) => [
    { begun: 'Here', seed },
    { begun: '1. Here', seed },
    { begun: '- [ ] Here', seed },
  ]),
)('two who write below "$begun" have each line once and whole, seed $seed', async ({ begun, seed }) => {
  const cloud = { text: begun };
  const random = randomFrom(seed);
  const [ada, ben] = [new Writer(cloud, random), new Writer(cloud, random)];
  const meeting = Promise.all([ada.write(1), ben.write(2), ada.syncAgain(), ben.syncAgain()]);
  await vi.advanceTimersByTimeAsync(MEETING_MS + 60_000);
  await meeting;
  for (const writer of [ada, ben, ada]) {
    writer.sync();
    await vi.runAllTimersAsync();
  }
  const lines = cloud.text.split('\n').map((line) => line.replace(/^(\d+\.|- \[ \])? ?/, ''));
  expect(lines.filter(Boolean).sort()).toEqual(['Here', ...ada.typed, ...ben.typed].sort());
  expect([ada.stored, ben.stored]).toEqual([cloud.text, cloud.text]);
  expect([...ada.overruled, ...ben.overruled]).toEqual([]);
});
