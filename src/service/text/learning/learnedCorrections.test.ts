/*
 * Drives `LearnedCorrections` with a fake clock, a real dictionary and a real `TextEditMonitor`
 * whose programs are fake. Edits are emitted on the monitor by hand, and whatever the windows
 * would be told is collected in `pushed`. The tests move the clock to just before and just after
 * the two delays: 500 ms until the field is watched, 1500 ms until an edit is learned from.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import type { HowHeard } from '../../../shared/speech/howHeard.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { storageTestBed } from '../../storage/testing/storageTestBed.ts';
import { TextEditMonitor } from '../target/textEditMonitor.ts';
import { FakePrograms } from '../testing/fakePrograms.ts';
import { LearnedCorrections } from './learnedCorrections.ts';

const bed = storageTestBed();
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * With no known words given, the learner falls back on `COMMON_WORDS`.
 */
function aLearner(known = new Set<string>()) {
  const { hub, pushed } = fakeHub();
  const programs = new FakePrograms({ 'linux-text-monitor': {} });
  const monitor = new TextEditMonitor({ platform: 'linux', programs, logger: silentLogger });
  const { dictionary } = bed.database;
  // Goes into the same list as the messages, so that their order can be checked too.
  const showPill = () => void pushed.push(['the pill shows']);
  const learner = new LearnedCorrections({
    monitor,
    dictionary,
    knownWords: async () => known,
    push: hub.push,
    showPill,
    logger: silentLogger,
  });
  const edit = (newFieldValue: string, originalText = 'the recipt is here') =>
    monitor.emit('text-edited', { originalText, newFieldValue });
  return { learner, edit, pushed, programs, dictionary };
}

it('learns once the user has stopped typing, tells every window, and takes it back', async () => {
  const { learner, edit, pushed, dictionary } = aLearner();
  dictionary.setDictionary(['Ada']);
  // The edits are 1400 ms apart, and each starts the 1500 ms anew. Without that the half-typed
  // "recei" would be learned, as it is close enough to "recipt".
  for (const value of ['the recipt', 'the recei is here', 'the receipt is here']) {
    edit(value);
    await vi.advanceTimersByTimeAsync(1400);
  }
  expect(pushed).toEqual([]);
  await vi.advanceTimersByTimeAsync(100);
  // `splice` also empties the list, so the check at the end sees only what `undo` sent.
  expect(pushed.splice(0)).toEqual([
    ['onDictionaryUpdated', ['Ada', 'receipt']],
    ['the pill shows'],
    ['onCorrectionsLearned', ['receipt']],
  ]);
  // An empty list, a list without a usable word and a bare string are refused, and none of them
  // may tell the windows anything.
  expect([learner.undo([]), learner.undo([' ', 5]), learner.undo('receipt')]).toEqual(
    Array(3).fill({ success: false }),
  );
  // The word is found whatever its case, and the null beside it is passed over.
  expect(learner.undo(['Receipt', null])).toEqual({ success: true });
  expect(pushed).toEqual([['onDictionaryUpdated', ['Ada']]]);
});

it('takes a word that the engine was sure of for a change of mind', async () => {
  const { learner, edit, pushed } = aLearner(new Set(['sale']));
  const heard = (sureness: number): HowHeard => ({
    words: [['Quittung', sureness]],
    language: 'de',
    knowsAssistant: true,
    decidedBy: [],
  });
  for (const sureness of [0.95, 0.4]) {
    // In the second round this shows that the sure word of the first, at 0.95, taught nothing.
    expect(pushed).toEqual([]);
    // Has to come before the edit, which takes along how the words were heard at that moment.
    learner.watchPastedText('Die Quittung ist da', null, heard(sureness));
    edit('Die Quitting ist da', 'Die Quittung ist da');
    await vi.advanceTimersByTimeAsync(1500);
  }
  expect(pushed).toContainEqual(['onCorrectionsLearned', ['Quitting']]);
  learner.stop();
});

it('learns nothing while it is switched off, not even afterwards', async () => {
  const { learner, edit, pushed, programs } = aLearner();
  // Leaves a timer running, which switching off must clear. The edit after it must not set one.
  edit('the receipt is here');
  learner.setEnabled(false);
  edit('the receipt is here');
  learner.watchPastedText('text', null);
  learner.setEnabled(true);
  // Longer than both delays, so anything left over would have shown.
  await vi.advanceTimersByTimeAsync(3000);
  expect([pushed, programs.runs]).toEqual([[], []]);
});

it('looks at the field half a second after the paste', async () => {
  const { learner, programs } = aLearner();
  learner.watchPastedText('text', null);
  await vi.advanceTimersByTimeAsync(499);
  expect(programs.runs).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  // The pasted text reaches the monitor program on its standard input, as a line.
  expect([programs.runs, programs.inputs]).toEqual([['linux-text-monitor'], ['text\n']]);
  learner.stop();
});
