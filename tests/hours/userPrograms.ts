/*
 * Simulates the user's desktop: a clipboard, programs that may hang, and the keys that paste.
 * `paste` sends a text through `pasteDictation` with the service's own clipboard and selection
 * managers, which stand on fakes. Those managers call `#press`, and the program fetches the
 * clipboard only when it gets round to its keys, which is when `#take` records the arrival. The
 * program in front, its busy time and the pending keys are shared by these steps, so a hang, a
 * copy or a change of program can fall between them.
 */
import { ClipboardManager } from '../../src/service/text/clipboard/clipboardManager.ts';
import { ShellClipboard } from '../../src/service/text/clipboard/shellClipboard.ts';
import type { PasteKeys } from '../../src/service/text/paste/pasteRequest.ts';
import { pasteDictation } from '../../src/service/text/requests/pasteDictation.ts';
import { SelectionManager } from '../../src/service/text/selection/selectionManager.ts';
import { FakeClipboard } from '../../src/service/text/testing/fakeClipboard.ts';
import { FakePrograms } from '../../src/service/text/testing/fakePrograms.ts';
import { delay } from '../../src/shared/async/delay.ts';
import { SerialQueue } from '../../src/shared/async/serialQueue.ts';
import type { PasteOptions } from '../../src/shared/bridge/textInsertion.ts';
import { lentContent } from '../../src/shared/clipboardForms.ts';
import { silentLogger } from '../../src/shared/logger.ts';
import type { ShellWindow } from '../../src/shell/index.ts';
import type { Hour } from './hour.ts';
import { dictationOf } from './spokenWords.ts';

/** The last one takes no text. */
const PROGRAMS = ['Writer', 'Mail', 'Desktop'] as const;
/**
 * A program that doesn't hang fetches the text within about 40 ms of the press, well before this
 * has passed.
 */
const RESTORE_AFTER_MS = 800;

/** The user may copy something between a look at his clipboard and the text that is lent to it. */
class SharedClipboard extends FakeClipboard {
  /**
   * Counts the user's own copies and serves as the clipboard's moment. A lend that looked at 3 is
   * refused once `copy` has made it 4.
   */
  copies = 0;
  override moment = async () => this.copies;
  override lend = async (text: string, _before?: unknown, since?: number) => {
    // Leaves a gap in which the user can copy. The check has to come after it, or the lent text
    // would overwrite that copy unnoticed.
    await delay(1);
    if (since !== undefined && since !== this.copies) throw new Error('Another program has copied something');
    this.held.clipboard = lentContent(text);
    return false;
  };
}

interface UserProgramsNeeds {
  hour: Hour;
  pill: ShellWindow;
  isHotkeyHeld(): boolean;
}

/** What the user has on his screen, his clipboard, and the way of a text to them. */
export class UserPrograms {
  readonly arrived: Array<{ at: number; text: string }> = [];
  /** Dictations whose text is on its way. Nobody can take that back. */
  readonly given = new Set<number>();
  readonly selection: SelectionManager;
  /** Keys that would have gone wrong. */
  garbled = 0;
  readonly #needs: UserProgramsNeeds;
  readonly #shell = new SharedClipboard();
  readonly #clipboard: ClipboardManager;
  readonly #monitor = {
    activateTargetPid: async () => false,
    lastTargetPid: null,
    readFrontmostPid: async () => null,
  };
  readonly #line = new SerialQueue();
  #front: (typeof PROGRAMS)[number] = 'Writer';
  /**
   * A moment on the hour's clock, not a duration. Once it has passed, the program is free.
   */
  #busyUntil = 0;
  /** Keys that the program in front has not come to. */
  #pressed = 0;
  /**
   * What the clipboard should hold again after every paste is over; `hasLostCopy` compares the
   * two.
   */
  #copied = 'copied 0';
  #lastFailureAt = Number.NEGATIVE_INFINITY;
  #copiedAt = 0;

  constructor(needs: UserProgramsNeeds) {
    const { hour, pill, isHotkeyHeld } = needs;
    this.#needs = needs;
    this.#shell.held.clipboard = { text: this.#copied };
    // Answers 3 ms after the hang ends, or at the limit if that comes first: with 2000 ms of hang
    // left and a limit of 500, after 500. Without a limit it doesn't wait for the hang.
    this.#shell.untilAnswered = async (_window?: unknown, limitMs = 0) =>
      delay(Math.min(limitMs, Math.max(0, this.#busyUntil - hour.now) + 3));
    this.#clipboard = new ClipboardManager({
      clipboard: new ShellClipboard({
        platform: 'linux',
        clipboard: this.#shell,
        programs: new FakePrograms(),
      }),
      keys: { helper: null, press: (request) => this.#press(request) },
      isScreenLocked: () => false,
      isHotkeyHeld,
      ownWindows: () => [pill],
      logger: silentLogger,
    });
    this.selection = new SelectionManager({
      clipboard: this.#clipboard,
      monitor: this.#monitor,
      logger: silentLogger,
      findTarget: async () => {
        // Some looks take half a second or more, so the user can go elsewhere meanwhile. The
        // target is read after the wait and names the program in front by then.
        await delay(hour.is(0.05) ? hour.between(500, 6000) : hour.between(3, 60));
        return this.#target;
      },
      markedInNote: async () => null,
      rewriteInNote: async () => false,
      readSelection: async () => ({ status: 'none', target: this.#target }),
    });
  }

  async paste(text: string, options?: PasteOptions) {
    const { hour, pill } = this.#needs;
    // Noted before the first wait, and kept even if the paste fails.
    this.given.add(dictationOf(text));
    const needs = {
      platform: 'linux',
      line: this.#line,
      clipboard: this.#clipboard,
      selection: this.selection,
      monitor: this.#monitor,
      corrections: { watchPastedText: () => undefined },
      windows: () => [pill],
      isOnboardingDemoActive: () => false,
    } as const;
    try {
      return await pasteDictation(needs, text, { ...options, sendingWindow: pill });
    } catch (failure) {
      // Lets `hasLostCopy` accept that the failed text is still on the clipboard.
      this.#lastFailureAt = hour.now;
      hour.fails(dictationOf(text));
      throw failure;
    }
  }

  /** A program comes to its keys in their order. */
  async copy(): Promise<void> {
    // Copying sooner would replace the lent text before the program has fetched it.
    while (this.#pressed > 0) await delay(5);
    // No wait may come between here and the new clipboard content: a lend running in between would
    // see the new count with the old text.
    this.#copied = `copied ${++this.#shell.copies}`;
    this.#copiedAt = this.#needs.hour.now;
    this.#shell.held.clipboard = { text: this.#copied };
    this.#needs.hour.tell(`copies "${this.#copied}"`);
  }

  goTo(program: (typeof PROGRAMS)[number]): void {
    if (program !== this.#front) this.#needs.hour.tell(`goes to ${program}`);
    this.#front = program;
  }

  hang(ms: number): void {
    this.#needs.hour.tell(`${this.#front} hangs for ${ms} ms`);
    this.#busyUntil = this.#needs.hour.now + ms;
  }

  /** A text that no program took stays on the clipboard. */
  get hasLostCopy(): boolean {
    // A failure excuses a foreign text only until the next copy. After a copy at 4000 and a
    // failure at 5000 it may stay; after another copy at 6000 the clipboard must hold that copy.
    const isLeft = this.#lastFailureAt > this.#copiedAt;
    return this.#shell.held.clipboard.text !== this.#copied && !isLeft;
  }

  get #target() {
    return {
      kind: 'x11-window',
      id: `${PROGRAMS.indexOf(this.#front) + 1}`,
      windowClass: this.#front,
    } as const;
  }

  async #press({ lent, untilReady }: Parameters<PasteKeys['press']>[0]) {
    const { hour, isHotkeyHeld } = this.#needs;
    // The keys must not go out before the text is lent, or the program would paste the user's own
    // copy.
    await lent;
    await delay(hour.between(1, 15));
    await untilReady(hour.between(0, 30), this.#target);
    // Looked at after all the waits, at the moment of the press itself, because the user may have
    // taken the hotkey down meanwhile.
    if (isHotkeyHeld()) this.garbled++;
    this.#pressed++;
    const program = this.#front;
    // The program and its hang are those of the moment of the press. With 300 ms of hang left and
    // 20 drawn, the text is taken after 320 ms by that program, even if the user has gone to
    // another. A hang that begins later doesn't hold this press up.
    setTimeout(
      () => {
        this.#pressed--;
        // The desktop uses up its keys without fetching, so such a text shows up in `arrived`
        // nowhere.
        if (program !== 'Desktop') this.#take(this.#shell.fetch({ name: program }) ?? '', program);
      },
      Math.max(this.#busyUntil - hour.now, 0) + hour.between(2, 40),
    );
    return { method: 'test', restoreAfterMs: RESTORE_AFTER_MS };
  }

  #take(text: string, program: string): void {
    const { hour } = this.#needs;
    this.arrived.push({ at: hour.now, text });
    hour.arrives(dictationOf(text));
    hour.tell(`${program} gets "${text}"`);
  }
}
