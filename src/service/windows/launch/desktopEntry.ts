import { PRODUCT_NAME } from '../../../shared/brand.ts';
import { HIDDEN_LAUNCH_FLAG } from './autoStartPolicy.ts';

/** The keys of an entry's main group; of two lines with one key the later counts. */
export function parseDesktopEntry(text: string): ReadonlyMap<string, string> {
  const values = new Map<string, string>();
  let group = '';
  for (const line of text.split('\n').map((raw) => raw.trim())) {
    const equals = line.indexOf('=');
    if (line.startsWith('[')) group = line;
    else if (group === '[Desktop Entry]' && equals > 0 && !line.startsWith('#')) {
      values.set(line.slice(0, equals).trim(), line.slice(equals + 1).trim());
    }
  }
  return values;
}

/** Desktop tools switch an entry off by these keys and leave the file. */
export function isEnabledEntry(entry: ReadonlyMap<string, string>): boolean {
  const value = (key: string) => entry.get(key)?.toLowerCase();
  return value('Hidden') !== 'true' && value('X-GNOME-Autostart-enabled') !== 'false';
}

/**
 * The format reads a text twice: first each pair of backslashes becomes one, then one is taken away before a quote,
 * a backquote or a dollar sign. A per cent sign would stand for a file to open.
 */
const quoted = (part: string): string =>
  `"${part.replaceAll('\\', '\\\\\\\\').replace(/["`$]/g, '\\$&').replaceAll('%', '%%')}"`;

/** Starts the command. */
const commandValue = (command: readonly string[]): string => command.map(quoted).join(' ');

/** Starts the command so that it opens no window. */
export const execValue = (command: readonly string[]): string =>
  `${commandValue(command)} ${HIDDEN_LAUNCH_FLAG}`;

const entry = (exec: string, iconName: string | undefined, ...further: string[]) =>
  `${[
    '[Desktop Entry]',
    'Type=Application',
    `Name=${PRODUCT_NAME}`,
    'Comment=Voice dictation and AI agent',
    `Exec=${exec}`,
    ...(iconName ? [`Icon=${iconName}`] : []),
    'Terminal=false',
    'Categories=Utility;',
    ...further,
  ].join('\n')}\n`;

const applicationEntry = (exec: string, iconName: string | undefined) =>
  entry(exec, iconName, `StartupWMClass=${PRODUCT_NAME}`);

/** Among the applications. Desktops find it for a window by the class that the shell gives to each. */
export const buildApplicationEntry = (command: readonly string[], iconName?: string): string =>
  applicationEntry(commandValue(command), iconName);

/** Whether it stands there as it was built, for this command or for an earlier one. */
export function isUnchangedApplicationEntry(text: string): boolean {
  const values = parseDesktopEntry(text);
  const exec = values.get('Exec') ?? '';
  return /^(?:"(?:[^"\\]|\\.)*"(?: |$))+$/.test(exec) && text === applicationEntry(exec, values.get('Icon'));
}

/** Among the programs that start with the session. The desktop passes over one whose program was removed. */
export const buildDesktopFileContents = (command: readonly string[], iconName?: string): string =>
  entry(
    execValue(command),
    iconName,
    `TryExec=${(command[0] ?? '').replaceAll('\\', '\\\\')}`,
    'X-GNOME-Autostart-enabled=true',
  );
