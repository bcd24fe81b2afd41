/*
 * Asks who owns the settings selection, reads that window's settings property and matches the
 * theme's name against a pattern. A new owner leads through `find`, which keeps its window in
 * `settings` and then calls `look`; a changed property on that window leads to `look` alone. Both
 * listeners stand before the first `find`, so a change during it is still heard.
 */
import { eventMask, reply, type XServer } from './server.ts';

const ANY_CHANGE = 1 | 2 | 4;
const THEME = 'Net/ThemeName';
const DARK_THEME = /dark|black|night/i;

/** Tells whether the desktop's theme is a dark one by its name, now and after each change. */
export async function followTheme(server: XServer, tell: (isDark: boolean) => void): Promise<void> {
  const { x, atoms } = server;
  const nobody = 0;
  let settings = nobody;
  let known: string | undefined;
  const look = async () => {
    const theme = themeIn(await server.bytes(settings, '_XSETTINGS_SETTINGS'));
    // A list without the theme tells nothing, and other settings change the same property without
    // a new answer.
    if (theme === undefined || theme === known) return;
    known = theme;
    tell(DARK_THEME.test(theme));
  };
  const find = async () => {
    settings = await reply<number>((done) => x.GetSelectionOwner(atoms._XSETTINGS_S0, done));
    if (settings === nobody) return;
    // Selected before the first read, so that a change just after the read still brings an event.
    x.ChangeWindowAttributes(settings, { eventMask: eventMask.PropertyChange });
    await look();
  };
  const fixes = await server.extension('fixes');
  fixes.SelectSelectionInput(server.root, atoms._XSETTINGS_S0, ANY_CHANGE);
  server.listen('SelectionNotify', ({ selection }) => {
    if (selection === atoms._XSETTINGS_S0) void find();
  });
  server.listen('PropertyNotify', ({ wid, atom }) => {
    if (wid === settings && atom === atoms._XSETTINGS_SETTINGS) void look();
  });
  await find();
}

/** The desktop's settings are one list in the sender's byte order, each with its name and a value of its type. */
function themeIn(list: Buffer): string | undefined {
  if (list.length < 12) return undefined;
  const [isLittle, text, colour] = [list[0] === 0, 1, 2];
  const number = (at: number, size: 2 | 4) =>
    isLittle ? list.readUIntLE(at, size) : list.readUIntBE(at, size);
  // Names and texts fill up to a multiple of four: the 13 bytes of `Net/ThemeName` take 16.
  const padded = (length: number) => (length + 3) & ~3;
  for (let at = 12, left = number(8, 4); left > 0 && at + 8 <= list.length; left--) {
    const [type, nameLength] = [list[at], number(at + 2, 2)];
    const name = list.toString('latin1', at + 4, at + 4 + nameLength);
    at += 4 + padded(nameLength) + 4;
    const length = type === text ? number(at, 4) : 0;
    if (name === THEME) return list.toString('utf8', at + 4, at + 4 + length);
    at += type === colour ? 8 : 4 + padded(length);
  }
  return undefined;
}
