// What becomes of the user's configuration files. Lines that are not ours come out as they went in.
import { COMMAND_START } from '../desktop/desktopCalls.ts';
import { type Dialect, lua } from './dialects.ts';

const HEADER = [
  'Orvane keybinds (managed automatically)',
  'If you delete this file, also remove the matching load line from your Hyprland config.',
];
const OLD_HEADER = 'If you delete this file, also remove the matching source line from your Hyprland config.';

export function isOwnLine(line: string, dialect: Dialect): boolean {
  const text = line.trim();
  if ([...HEADER, OLD_HEADER].includes(text.replace(/^(?:#|--)\s*/, ''))) return true;
  return dialect.startsBind.test(text) && text.includes(COMMAND_START);
}

/** The file of binds with these lines in place of our earlier ones. */
export function withBinds(text: string, binds: readonly string[], dialect: Dialect): string {
  const kept = text.split('\n').filter((line) => !isOwnLine(line, dialect));
  const header = HEADER.map((line) => `${dialect.comment} ${line}`);
  const blocks = [...header, kept.join('\n').trim(), ...binds];
  return blocks.map((block) => block && `${block}\n`).join('');
}

/** The configuration with one line that loads the file of binds, as the last, so that nothing overrides them. */
export function withLoadLine(text: string, bindsPath: string, dialect: Dialect): string {
  const lines = text.split('\n').filter((line) => !isLoadLine(line, dialect));
  lines.splice(endOf(lines, dialect), 0, dialect.load(bindsPath));
  return lines.join('\n');
}

export const isLoadLine = (line: string, dialect: Dialect): boolean =>
  line.includes(dialect.binds) && dialect.startsLoad.test(line.trim());

function endOf(lines: readonly string[], dialect: Dialect): number {
  const end = lines.findLastIndex((line) => line !== '') + 1;
  if (dialect !== lua) return end;
  // Lua takes nothing after the `return` of a file. That of a function has its end after it
  const last = lines.findLastIndex((line) => /^\s*return\b/.test(line));
  const isInside = lines.slice(last + 1).some((line) => /^\s*(?:end|else|elseif|until)\b/.test(line));
  return last === -1 || isInside ? end : last;
}
