import { readdirSync, readFileSync } from 'node:fs';

interface Process {
  id: number;
  parent: number;
  /** It computes, or would if a processor were free. */
  isAtWork: boolean;
}

// At once, as other programs wait for our answers meanwhile, which need the same few threads
function readProcess(id: number): Process {
  try {
    const facts = readFileSync(`/proc/${id}/stat`, 'utf8');
    // Its name stands in brackets, and may hold any letter
    const [state, parent] = facts.slice(facts.lastIndexOf(')') + 2).split(' ');
    return { id, parent: Number(parent), isAtWork: state === 'R' };
  } catch {
    return { id, parent: 0, isAtWork: false };
  }
}

/** A program and those that it has started, as a browser has one for each page. Answers whether any of them is at work. */
export function watchProgram(program: number): () => boolean {
  const all = readdirSync('/proc').map(Number).filter(Boolean).map(readProcess);
  const family = new Set([program]);
  for (const id of family) for (const { id: child, parent } of all) if (parent === id) family.add(child);
  return () => [...family].some((id) => readProcess(id).isAtWork);
}
