import { readdirSync, readFileSync } from 'node:fs';
import { delay } from '../shared/async/delay.ts';

const LOOK_MS = 20;
/** Whoever has worked for longer has come to nothing that waits for it. */
const PAUSE_MS = 300;

interface Process {
  id: number;
  parent: number;
  /** It computes, or would if a processor were free, or is kept from it by a disk or by somebody who has stopped it. */
  isAtWork: boolean;
}

// At once, as other programs wait for our answers meanwhile, which need the same few threads
function readProcess(id: number): Process {
  try {
    const facts = readFileSync(`/proc/${id}/stat`, 'utf8');
    // Its name stands in brackets, and may hold any letter
    const [state, parent] = facts.slice(facts.lastIndexOf(')') + 2).split(' ');
    return { id, parent: Number(parent), isAtWork: /[RDT]/.test(state ?? '') };
  } catch {
    return { id, parent: 0, isAtWork: false };
  }
}

/**
 * Watches a program and those that it has started, as a browser has one for each page. Asked again and again, it answers
 * when one of them last worked without a pause. In a video call all of them work, but pause between two pictures.
 */
export function watchProgram(program: number): () => number {
  const all = readdirSync('/proc').map(Number).filter(Boolean).map(readProcess);
  const family = new Set([program]);
  for (const id of family) for (const { id: child, parent } of all) if (parent === id) family.add(child);
  // One that is found at work may have been so for long
  const restedAt = new Map([...family].map((id) => [id, 0]));
  let busyAt = 0;
  return () => {
    const now = Date.now();
    for (const [id, rested] of restedAt) {
      if (!readProcess(id).isAtWork) restedAt.set(id, now);
      else if (now - rested > PAUSE_MS) busyAt = now;
    }
    return busyAt;
  };
}

/** Settles when this process waits for the next thing to do, and so has got through the keys pressed before, or after the time. */
export async function untilAtRest(program: number, limitMs: number): Promise<void> {
  const end = Date.now() + limitMs;
  do await delay(LOOK_MS);
  while (readProcess(program).isAtWork && Date.now() < end);
}
