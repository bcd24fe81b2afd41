import { cpSync, existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';

/** The folders that follow the cache root. Others are read from the home folder's cache by their owners. */
const RELOCATED_SUBDIRS = ['whisper-models', 'parakeet-models', 'diarization-models', 'models'];

interface Move {
  from: string;
  to: string;
  /** A move to another volume leaves its source until every folder has arrived. */
  copied: boolean;
}

/** By pair of folders. A move that failed waits for the next start: trying it again would hold everything up each time. */
const outcomes = new Map<string, boolean>();

/** Moves model folders to another root, all or none of them, and answers whether they are there. */
export function migrateLegacyModelDirs(home: string, root: string): boolean {
  ignoringErrors(() => mkdirSync(root, { recursive: true }));
  // It may lie on a disk that is plugged in later.
  if (!existsSync(root)) return false;
  const pair = JSON.stringify([home, root]);
  const outcome = outcomes.get(pair) ?? moveAll(home, root);
  outcomes.set(pair, outcome);
  return outcome;
}

function moveAll(home: string, root: string): boolean {
  const moves: Move[] = [];
  try {
    for (const name of RELOCATED_SUBDIRS) {
      const [from, to] = [join(home, name), join(root, name)];
      // A folder on both sides is never merged.
      if (existsSync(from) && !existsSync(to)) moves.push({ from, to, copied: moveFolder(from, to) });
    }
  } catch {
    for (const move of moves.reverse()) undo(move);
    return false;
  }
  for (const { from, copied } of moves) if (copied) ignoringErrors(() => remove(from));
  return true;
}

/** Answers whether it had to copy. */
function moveFolder(from: string, to: string): boolean {
  try {
    renameSync(from, to);
    return false;
  } catch {}
  // An interrupted copy must never pass for a complete model folder.
  const staging = `${to}.migrating`;
  try {
    remove(staging);
    cpSync(from, staging, { recursive: true });
    renameSync(staging, to);
    return true;
  } catch (failure) {
    ignoringErrors(() => remove(staging));
    throw failure;
  }
}

function undo({ from, to, copied }: Move): void {
  ignoringErrors(() => {
    if (!existsSync(to)) return;
    // The source of a copy is still whole.
    if (copied) remove(to);
    else if (!existsSync(from)) renameSync(to, from);
  });
}

const remove = (path: string) => rmSync(path, { recursive: true, force: true });
function ignoringErrors(attempt: () => void): void {
  try {
    attempt();
  } catch {}
}
