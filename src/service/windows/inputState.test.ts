import { expect, it } from 'vitest';
import { type InputFacts, InputState } from './inputState.ts';

it('announces each real change once, with the facts before and after it', () => {
  const input = new InputState();
  const changes: Array<[InputFacts, InputFacts]> = [];
  input.on('changed', (now, before) => changes.push([now, before]));
  const idle = input.now;

  input.change({ lifecycle: 'recording' });
  input.change({ lifecycle: 'recording', inputKind: 'dictation' });
  input.change({ inputKind: 'assistant' });

  const recording = { ...idle, lifecycle: 'recording' };
  expect(changes).toEqual([
    [recording, idle],
    [{ ...recording, inputKind: 'assistant' }, recording],
  ]);
});
