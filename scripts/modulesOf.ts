import type { Rolldown } from 'vite';

/** All that is there once these have been loaded. */
export function modulesOf(
  files: readonly string[],
  graph: Pick<Rolldown.ChunkingContext, 'getModuleInfo'>,
): Set<string> {
  const found = new Set(files);
  for (const id of found)
    for (const imported of graph.getModuleInfo(id)?.importedIds ?? []) found.add(imported);
  return found;
}
