import { expect, test } from 'vitest';
import { MicrophoneCourse } from './microphoneCourse.ts';

/** Each step has its second. A look ends with the list that answers it. */
function seenIn(steps: string): Record<number, string> {
  const course = new MicrophoneCourse();
  const seen: Array<[number, string]> = [];
  let answer: ReturnType<MicrophoneCourse['look']> = () => [];
  for (const step of steps.split(', ')) {
    const [second, what, ...ids] = step.split(' ');
    if (what === 'look') answer = course.look(Number(second));
    else if (what !== 'list') course.change(Number(ids[0]), what === 'begins', Number(second));
    else
      for (const { uses, changedAt } of answer(ids.map((id) => ({ id: Number(id), program: 7 })))) {
        const held = `${uses.map(({ id }) => id).sort()}`;
        if (held !== seen.at(-1)?.[1]) seen.push([changedAt, held]);
      }
  }
  return Object.fromEntries(seen);
}

test.each([
  ['at once', '10 begins 3, 10 look, 11 list 2 3, 15 ends 2, 15 look, 16 list 3'],
  ['only after both', '10 begins 3, 15 ends 2, 16 look, 20 list 3'],
  ['that still lists the first', '10 begins 3, 10 look, 15 ends 2, 16 list 2 3, 16 look, 20 list 3'],
  ['that lists it no more', '10 begins 3, 10 look, 15 ends 2, 16 list 3, 16 look, 20 list 3'],
  ['from before the second', '9 look, 10 begins 3, 15 ends 2, 16 list 3, 16 look, 20 list 3'],
  ['that is quicker than the news', '10 look, 11 list 2 3, 12 begins 3, 15 ends 2, 16 look, 20 list 3'],
])('a call that is joined before the last is left is seen to be by a look %s', (_, steps) => {
  expect(seenIn(`0 look, 1 list 2, ${steps}`)).toEqual({ 0: '2', 10: '2,3', 15: '3' });
});

test.each([
  ['from before the start', '0 look, 1 begins 3, 2 list 2 3, 2 look, 3 list 2 3', { 0: '2', 1: '2,3' }],
  ['that is no call, or a short one', '0 look, 1 list 2, 9 begins 3, 9 look, 12 list 2', { 0: '2' }],
  [
    'by a recorder that changes over to it and back',
    '0 look, 1 list 2, 10 look, 11 list 2 3, 20 look, 21 list 2',
    { 0: '2', 10: '2,3', 20: '2' },
  ],
])('a use of the microphone %s', (_, steps, expected) => {
  expect(seenIn(steps)).toEqual(expected);
});
