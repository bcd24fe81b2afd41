import { readFile, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { replaceChosenFile } from '../../core/files/replaceFile.ts';
import { isLoadLine, isOwnLine, withBinds, withLoadLine } from './bindsText.ts';
import { classic, lua } from './dialects.ts';
import type { HyprlandConfig } from './hyprlandConfig.ts';

/** The compositor forgets its binds whenever it reads its configuration, which happens at every change of it. */
export async function persistBinds(config: HyprlandConfig, binds: readonly string[]): Promise<void> {
  const { path, bindsPath, dialect } = config;
  const main = await readText(path);
  if (main === null) throw new Error(`Hyprland config not found: ${path}`);
  await writeChanged(bindsPath, await readText(bindsPath), (text) => withBinds(text, binds, dialect));
  await writeChanged(path, main, (text) => withLoadLine(text, bindsPath, dialect));
  if (dialect === lua) await removeLegacyArtifacts(dirname(path));
}

/** Whoever moved on to Lua still has our lines in the classic files. */
async function removeLegacyArtifacts(folder: string): Promise<void> {
  const bindsPath = join(folder, classic.binds);
  const binds = await readText(bindsPath);
  const lines = binds?.split('\n') ?? [];
  const kept = lines.filter((line) => !isOwnLine(line, classic));
  if (kept.length === lines.length) return;
  if (kept.join('').trim()) return writeChanged(bindsPath, binds, () => kept.join('\n'));
  const mainPath = join(folder, classic.config);
  const withoutLoadLine = (text: string) =>
    text
      .split('\n')
      .filter((line) => !isLoadLine(line, classic))
      .join('\n');
  const main = await readText(mainPath);
  // Before the file goes: a line that loads a missing one is an error to the compositor
  if (main !== null) await writeChanged(mainPath, main, withoutLoadLine);
  await rm(bindsPath);
}

/** Null when it is missing. Rejects for a text that would not come out as it went in. */
async function readText(path: string): Promise<string | null> {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(await readFile(path));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}

async function writeChanged(
  path: string,
  text: string | null,
  change: (text: string) => string,
): Promise<void> {
  const changed = change(text ?? '');
  if (changed !== text) await replaceChosenFile(path, changed);
}
