import { PressDispatch } from '../../src/service/hotkeys/dispatch/pressDispatch.ts';
import { InputState } from '../../src/service/windows/inputState.ts';
import { FakeWindow, PushLog } from '../../src/service/windows/testing/fakeShell.ts';
import { delay } from '../../src/shared/async/delay.ts';
import { silentLogger } from '../../src/shared/logger.ts';
import { fakeService } from '../../src/window/bridge/testing/fakeService.ts';
import { History } from './history.ts';
import type { Hour } from './hour.ts';
import { joinMessages } from './joinMessages.ts';
import { Microphone } from './microphone.ts';
import { type MissingCard, PillPage } from './pillPage.ts';
import { SpeechService } from './speechService.ts';
import { wordOf } from './spokenWords.ts';
import { UserPrograms } from './userPrograms.ts';

const KEY = 'F9';
const ROUNDS = { least: 6, most: 12 };
/** Whatever still runs may end, and the last card go. */
const END_MS = 150_000;

export interface Spoken {
  /** The words that were recorded. */
  words: string[];
  cancelledAt: number;
  /** He took the cancellation back. */
  isWantedAgain: boolean;
  /** When he last clicked "Retry" for it. */
  retriedAt: number;
  cards: MissingCard[];
}

/** Somebody dictates for an hour, in bursts of one to four. His programs, servers and fingers do what they do on bad days. */
export class DictatedHour {
  readonly spoken: Spoken[] = [];
  readonly faults: string[] = [];
  readonly hour: Hour;
  readonly microphone: Microphone;
  readonly history = new History();
  readonly programs: UserPrograms;
  readonly input = new InputState();
  readonly page: PillPage;
  /** Escape ends a dictation in every program. */
  isEscapeTaken = false;
  readonly #isHeld: boolean;
  readonly #speech: SpeechService;
  readonly #stopJoining = joinMessages();
  readonly #service: ReturnType<typeof fakeService>;
  readonly #dispatch: PressDispatch;
  #pushedUntil = 0;

  constructor(hour: Hour) {
    this.hour = hour;
    this.#isHeld = hour.is(0.5);
    this.microphone = new Microphone(hour);
    const pill = new FakeWindow(1, { path: '/' });
    this.programs = new UserPrograms({ hour, pill, isHotkeyHeld: () => this.#dispatch.isHotkeyHeld() });
    this.#speech = new SpeechService(hour);
    this.#service = fakeService({
      ...this.#speech.answers,
      ...this.history.answers,
      ...this.#desktopAnswers(),
    });
    this.#dispatch = this.#openDispatch(pill);
    this.page = new PillPage({ hour, microphone: this.microphone, onMissing: (card) => this.#read(card) });
  }

  async play(): Promise<void> {
    await delay(500);
    for (let round = this.hour.between(ROUNDS.least, ROUNDS.most); round > 0; round--)
      await this.#playRound();
    this.#speech.speech = this.#speech.cleanUp = 'quick';
    while (this.page.isBusy) await delay(1000);
    await delay(END_MS);
    this.page.session.close();
    this.#service.stop();
    this.#stopJoining();
  }

  #desktopAnswers() {
    const takeEscape = (isTaken: boolean) => async () => {
      await delay(this.hour.between(2, 30));
      this.isEscapeTaken = isTaken;
      return { success: true, hotkey: 'Escape' } as const;
    };
    return {
      isScreenReaderOn: () => false,
      captureDictationTarget: async () => {
        await this.programs.selection.captureTarget();
        return { success: true, pid: null } as const;
      },
      pasteText: this.programs.paste.bind(this.programs),
      dictationLifecycleStateChanged: this.input.setDictationLifecycleState.bind(this.input),
      registerCancelHotkey: takeEscape(true),
      unregisterCancelHotkey: takeEscape(false),
    } satisfies Parameters<typeof fakeService>[0];
  }

  #openDispatch(pill: FakeWindow): PressDispatch {
    const push = new PushLog();
    push.page = (...sent) => this.#reachPage(() => Reflect.apply(this.#service.push, null, sent));
    return new PressDispatch({
      platform: 'linux',
      hotkeys: { currentHotkey: KEY, activationMode: this.#isHeld ? 'push' : 'tap' },
      input: this.input,
      pill: {
        window: pill,
        placement: { cancelPendingPlacement: () => undefined },
        showDictationPanel: () => undefined,
        hideAtRest: () => undefined,
      },
      agentPill: { available: true, showAgentDictationPill: () => undefined },
      captureTarget: async () => {
        await this.programs.selection.captureTarget();
        return null;
      },
      startManualMeeting: async () => undefined,
      push,
      logger: silentLogger,
    });
  }

  /** In their order. */
  #reachPage(act: () => void): void {
    const { hour } = this;
    this.#pushedUntil = Math.max(this.#pushedUntil + 0.001, hour.now + hour.between(1, 6));
    setTimeout(act, this.#pushedUntil - hour.now);
  }

  async #playRound(): Promise<void> {
    const { hour, programs, page } = this;
    const speech = this.#speech;
    speech.speech = hour.pick('quick', 'quick', 'quick', 'slow', 'mixed', hour.is(0.1) ? 'silent' : 'quick');
    speech.cleanUp = hour.pick('quick', 'quick', 'quick', 'slow', 'mixed', hour.is(0.1) ? 'silent' : 'quick');
    programs.goTo(hour.is(0.05) ? 'Desktop' : hour.pick('Writer', 'Mail'));
    hour.tell(`speech is ${speech.speech}, clean-up ${speech.cleanUp}`);
    for (let burst = hour.pick(1, 1, 2, 3, 4); burst > 0; burst--) {
      await this.#dictate();
      await delay(hour.pick(hour.between(80, 300), hour.between(300, 1500), hour.between(1000, 3000)));
      if (hour.is(0.08)) await programs.copy();
      if (hour.is(0.08)) programs.goTo(hour.pick('Writer', 'Mail'));
      if (hour.is(0.03)) programs.hang(hour.between(500, 6000));
    }
    if (page.state.isProcessing && hour.is(0.05)) await this.#cancelAll();
    await delay(hour.pick(hour.between(500, 4000), hour.between(4000, 30_000), hour.between(20_000, 60_000)));
  }

  async #dictate(): Promise<void> {
    const { hour, page } = this;
    const dictation = this.spoken.length;
    const spoken: Spoken = {
      words: [],
      cancelledAt: Number.POSITIVE_INFINITY,
      isWantedAgain: false,
      retriedAt: 0,
      cards: [],
    };
    this.spoken.push(spoken);
    hour.spoken = dictation;
    const what = hour.is(0.8) ? 'speaks' : hour.pick('says nothing', 'coughs', 'slips');
    hour.tell(`presses for d${dictation}, ${what}`);
    page.undo = null;
    if (page.state.isRecording)
      this.faults.push(`d${dictation} is pressed while the one before is still recorded`);
    this.#press('down');
    if (!this.#isHeld) setTimeout(() => this.#press('up'), hour.between(40, 120));
    if (what === 'slips') await delay(hour.between(40, 350));
    else {
      if (!(await this.#untilRecorded())) this.faults.push(`d${dictation} is not recorded`);
      await delay(hour.between(50, 300));
      await this.#speak(dictation, what);
      await delay(hour.between(30, 400));
    }
    hour.spoken = null;
    this.#release();
    if (!hour.is(0.02)) return;
    // He notices right at the end that he has said the wrong thing
    await delay(hour.between(0, 250));
    await this.#pressEscape(spoken);
  }

  async #speak(dictation: number, what: string): Promise<void> {
    const { hour, microphone } = this;
    const spoken = this.spoken[dictation] as Spoken;
    const count =
      what !== 'speaks' ? hour.between(1, 4) : hour.is(0.2) ? hour.between(25, 140) : hour.between(1, 9);
    const escapesAt = hour.is(0.07) ? hour.between(0, count) : -1;
    const changesAt = hour.is(0.02) ? hour.between(0, count) : -1;
    for (let place = 0; place < count; place++) {
      if (place === escapesAt) return this.#pressEscape(spoken);
      if (place === changesAt) {
        microphone.change();
        // He sees that nobody listens
        await delay(5000);
      }
      const word = what === 'speaks' ? wordOf(dictation, place) : '~';
      const isRecorded = what !== 'says nothing' && (await microphone.say(word, hour.between(120, 350)));
      if (isRecorded && what === 'speaks') spoken.words.push(word);
      await delay(hour.is(0.12) ? hour.between(250, 1200) : hour.between(10, 80));
    }
  }

  #press(phase: 'down' | 'up'): void {
    this.#dispatch.createHotkeyCallback()(KEY, phase);
  }

  #release(): void {
    const { isRecording, isPreparing } = this.page.state;
    if (!this.#isHeld && !isRecording && !isPreparing) return;
    if (!this.#isHeld) this.#press('down');
    setTimeout(() => this.#press('up'), this.#isHeld ? 0 : this.hour.between(40, 120));
  }

  async #untilRecorded(): Promise<boolean> {
    for (const end = this.hour.now + 5000; this.hour.now < end; await delay(20))
      if (this.page.state.isRecording) return true;
    return false;
  }

  async #pressEscape(spoken: Spoken): Promise<void> {
    const { hour, page } = this;
    if (!this.isEscapeTaken) return;
    hour.tell('presses Escape');
    spoken.cancelledAt = hour.now;
    // GNOME tells late of it
    await delay(hour.is(0.3) ? hour.between(50, 250) : hour.between(1, 10));
    this.#reachPage(() => page.obeyEscape());
    await delay(30);
    const { undo } = page;
    if (!undo || !hour.is(0.2)) return;
    await delay(hour.between(700, 3000));
    hour.tell('clicks "Undo"');
    spoken.isWantedAgain = true;
    undo();
  }

  async #cancelAll(): Promise<void> {
    const { hour, page, programs } = this;
    await delay(hour.between(0, 3000));
    if (!page.state.isProcessing) return;
    hour.tell('clicks the X');
    for (const [dictation, spoken] of this.spoken.entries())
      if (!programs.given.has(dictation) && spoken.cards.length === 0) {
        spoken.cancelledAt = Math.min(spoken.cancelledAt, hour.now);
        spoken.isWantedAgain = false;
      }
    page.session.cancelProcessing();
  }

  /** He may want the texts that the card names after all. */
  #read(card: MissingCard): void {
    const { hour, page } = this;
    const told = card.dictations.flatMap((dictation) => this.spoken[dictation] ?? []);
    for (const spoken of told) spoken.cards.push(card);
    if (!hour.is(0.4)) return;
    setTimeout(
      () => {
        if (!card.isStanding() || page.state.isRecording) return;
        hour.tell(`clicks "Retry" for ${card.dictations.map((dictation) => `d${dictation}`)}`);
        for (const spoken of told) spoken.retriedAt = hour.now;
        card.retry();
      },
      hour.between(1000, 2500),
    );
  }
}
