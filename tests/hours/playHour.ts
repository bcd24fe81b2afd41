/*
 * Runs one seeded hour of dictation under fake timers and reports what went wrong in it.
 * `playHour` sets the settings store to local-only work, drives a `DictatedHour` to its end, and
 * then compares what was spoken with what the programs got, what the history holds and what state
 * is left. Faults come back as strings beside the story, so the caller decides what to assert.
 * Fake timers must be installed before the call, since the clock is advanced through `vi`.
 */
import { vi } from 'vitest';
import { useSettingsStore } from '../../src/window/settings/index.ts';
import { DictatedHour, type Spoken } from './dictatedHour.ts';
import { Hour } from './hour.ts';
import { dictationOf, wordsIn } from './spokenWords.ts';

/** Who speaks on earlier has not read a card. */
const READ_MS = 1250;

export interface Outcome {
  /** Each begins with its kind. */
  faults: string[];
  story: string[];
}

/** Plays one hour on the test's fake clock, and looks where each text ended up. */
export async function playHour(seed: number): Promise<Outcome> {
  const original = useSettingsStore.getState();
  const hour = new Hour(seed);
  useSettingsStore.setState({
    useLocalWhisper: true,
    transcriptionMode: 'local',
    localTranscriptionProvider: 'whisper',
    useCleanupModel: hour.is(0.6),
    cleanupMode: 'local',
    cleanupModel: 'qwen',
    useDictationAgent: false,
    micWarmHoldSeconds: hour.pick(0, 0, 30),
  });
  try {
    const played = new DictatedHour(hour);
    let isOver = false;
    const playing = played.play().finally(() => {
      isOver = true;
    });
    // The hour's waits hang on the fake clock, so awaiting `playing` straight away would not
    // settle. The `finally` above ends this loop after a failure too, and the next line then
    // throws it.
    while (!isOver) await vi.advanceTimersByTimeAsync(500);
    await playing;
    return {
      faults: [...played.faults, ...faultsOfTexts(played), ...faultsOfTheEnd(played)],
      story: hour.story,
    };
  } finally {
    // `true` replaces the state instead of merging into it, so the next seed starts from the same
    // settings.
    useSettingsStore.setState(original, true);
  }
}

function faultsOfTexts(played: DictatedHour): string[] {
  const { spoken, programs } = played;
  const arrived = programs.arrived.map(({ text }) => dictationOf(text));
  // A text is late if a higher dictation of the same retry round arrived before it. If `arrived`
  // is 3, 2 and both share `retriedAt`, d2 at place 1 finds 3 in the slice and is reported.
  // Dictations wanted again count on neither side.
  const isLate = (dictation: number, at: number) => {
    const { retriedAt, isWantedAgain } = spoken[dictation] as Spoken;
    const isBefore = (other: number) =>
      spoken[other]?.retriedAt === retriedAt && !spoken[other]?.isWantedAgain;
    return !isWantedAgain && arrived.slice(0, at).some((other) => other > dictation && isBefore(other));
  };
  return [
    ...programs.arrived.filter(({ text }) => dictationOf(text) < 0).map(({ text }) => `foreign: "${text}"`),
    ...arrived.filter(isLate).map((dictation) => `order: d${dictation}`),
    ...spoken.flatMap((one, dictation) => {
      const fault = one.words.length > 0 && faultOf(one, dictation, played);
      return fault ? [`${fault}: d${dictation}`] : [];
    }),
  ];
}

function faultOf(
  { words, cancelledAt, isWantedAgain, cards }: Spoken,
  dictation: number,
  played: DictatedHour,
) {
  const { programs, history } = played;
  const texts = programs.arrived.filter(({ text }) => dictationOf(text) === dictation);
  const [text] = texts;
  // Comes before the look into the history, because a cancelled dictation needn't be there.
  // Infinity means not cancelled. A text that arrived at the moment of cancelling or earlier is no
  // fault.
  if (cancelledAt < Number.POSITIVE_INFINITY && !isWantedAgain)
    return texts.some(({ at }) => at > cancelledAt) && 'arrived though cancelled';
  if (!history.holds(words)) return text ? 'not in the history' : 'lost';
  // Without a text, the user must have had a card long enough to read it: 1250 ms pass, 1200 ms
  // don't.
  if (!text) return !cards.some(({ seenMs }) => seenMs >= READ_MS) && 'failed unseen';
  if (texts.length > 1) return 'arrived twice';
  return wordsIn(text.text).join() !== words.join() && 'not whole';
}

function faultsOfTheEnd({
  page,
  input,
  programs,
  history,
  microphone,
  isEscapeTaken,
}: DictatedHour): string[] {
  const ends = {
    'still busy': page.isBusy || input.now.lifecycle !== 'idle',
    'Escape is still taken': isEscapeTaken,
    'keys pressed while the hotkey was held': programs.garbled > 0,
    'what was copied is gone': programs.hasLostCopy,
    'a safe copy is left': history.leftCopies > 0,
    'a microphone is open': microphone.openCount > 0,
  };
  return Object.entries(ends).flatMap(([fault, isTrue]) => (isTrue ? [fault] : []));
}
