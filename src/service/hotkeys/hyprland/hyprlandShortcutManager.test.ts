/*
 * Runs the Hyprland shortcuts end to end on a virtual desktop, with a shell script in the place of
 * `hyprctl`. The script appends the requests it accepts to `asked`, their arguments joined by `|`,
 * and turns down those listed in `refused` without recording them. Tests compare that record, the
 * files in the configuration folder, and the callbacks reached by running the bound command over
 * the session bus. Reading the record also clears it, so the order of `asked()` calls matters
 * within a test.
 */
import { chmod, mkdir, readdir, readFile, readlink, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from '../../../../tests/desktop/virtualDesktop.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { openDesktopShortcuts } from '../desktop/openDesktop.ts';
import type { DesktopSession, DesktopShortcuts } from '../desktopShortcuts.ts';

/** Stands for the compositor's tool: it writes down what it is asked, and refuses what a file names. */
const HYPRCTL = `#!/bin/sh
case "$1" in
  version) exit 0 ;;
  systeminfo) echo "configProvider: $PROVIDER"; exit 0 ;;
esac
IFS='|'
if grep -qFx -- "$*" "$TOOLS/refused" 2>/dev/null; then echo "refused $1"; exit 0; fi
echo "$*" >> "$TOOLS/asked"
echo ok
`;
/**
 * The start of the command expected in the binds. Tests add the method, such as `.Toggle`, and
 * also run the result themselves as the compositor would.
 */
const CALL =
  'dbus-send --session --type=method_call --dest=ai.marrowfin.Orvane /ai/marrowfin/Orvane ai.marrowfin.Orvane';
const HEADER = `# Orvane keybinds (managed automatically)
# If you delete this file, also remove the matching load line from your Hyprland config.
`;
const nothing = () => undefined;

let desktop: VirtualDesktop;
let tools: string;
let folder: string;
let hyprland: DesktopShortcuts;

/**
 * The folder of tools leads `PATH`, so the script is found before an installed `hyprctl`. The
 * argument is spread last and can replace any value here, as the Lua test does with `PROVIDER`.
 */
const open = (environment: NodeJS.ProcessEnv = {}): Promise<DesktopSession> =>
  openDesktopShortcuts({
    platform: 'linux',
    environment: {
      ...desktop.env,
      XDG_SESSION_TYPE: 'wayland',
      XDG_CURRENT_DESKTOP: 'Hyprland',
      PATH: `${tools}:${process.env.PATH}`,
      TOOLS: tools,
      PROVIDER: 'hyprlang',
      ...environment,
    },
    translate: String,
    logger: silentLogger,
  });
/**
 * Returns the requests since the last call. The text ends in a line break, so the last piece after
 * the split is empty and is cut off; a missing file gives an empty list in the same way.
 */
const asked = async () => {
  const text = await readFile(join(tools, 'asked'), 'utf8').catch(() => '');
  await rm(join(tools, 'asked'), { force: true });
  return text.split('\n').slice(0, -1);
};
/**
 * A request must be given whole and in its joined form, as the script compares entire lines.
 * Without arguments the file becomes empty and nothing is refused.
 */
const refuse = (...requests: string[]) => writeFile(join(tools, 'refused'), requests.join('\n'));
const file = (name: string) => readFile(join(folder, name), 'utf8');
const write = (name: string, text: string) => writeFile(join(folder, name), text);

beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  tools = join(desktop.home, 'tools');
  folder = join(desktop.home, '.config/hypr');
  await mkdir(tools);
  await writeFile(join(tools, 'hyprctl'), HYPRCTL);
  await chmod(join(tools, 'hyprctl'), 0o755);
});
// The desktop is undefined if its start failed, and the cleanup must not hide that error behind
// its own.
afterAll(() => desktop?.stop());
beforeEach(async () => {
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true });
  await write('hyprland.conf', 'monitor = ,preferred,auto,1\n');
  await refuse();
  // Drops what closing the previous test's shortcuts has asked. Opening adds nothing to the
  // record, because the script answers `version` and `systeminfo` before it writes.
  await asked();
  hyprland = (await open()).shortcuts as DesktopShortcuts;
});
// Frees the bus for the next test, whose `open` would otherwise yield no shortcuts.
afterEach(() => hyprland?.close());

test('a tapped hotkey is bound now and for the next start, and calls back', async () => {
  const press = vi.fn();
  expect(await hyprland.registerKeybinding('meeting', 'Alt+R', press, 'tap')).toBe('bound');
  const bind = `ALT, R, exec, ${CALL}.ToggleMeeting`;
  // The unbind comes first even though nothing was registered yet: the keys may still be bound
  // from elsewhere.
  expect(await asked()).toEqual(['keyword|unbind|ALT, R', `keyword|bind|${bind}`]);
  expect(await file('orvane-binds.conf')).toBe(`${HEADER}bind = ${bind}\n`);
  expect(await file('hyprland.conf')).toBe(
    `monitor = ,preferred,auto,1\nsource = ${folder}/orvane-binds.conf\n`,
  );
  await desktop.run('sh', ['-c', `${CALL}.ToggleMeeting`]);
  await expect.poll(() => press.mock.calls).toEqual([[]]);

  // `alt+r` and `Alt+R` share the canonical form `ALT, r`, and the mode is unchanged, so the
  // compositor is not asked again.
  expect(await hyprland.registerKeybinding('meeting', 'alt+r', press, 'tap')).toBe('bound');
  expect(await asked()).toEqual([]);
  expect(await hyprland.unregisterKeybinding('meeting')).toBe(true);
  expect([await asked(), await file('orvane-binds.conf')]).toEqual([['keyword|unbind|ALT, R'], HEADER]);
});

test('a held hotkey is bound at both ends', async () => {
  const press = vi.fn();
  // Starting from a tap on the same keys shows that a change of mode alone binds anew. The single
  // unbind removes the tap, and no second one may follow, as it would take the new binds away.
  await hyprland.registerKeybinding('dictation', 'F8', press, 'tap');
  await asked();
  expect(await hyprland.registerKeybinding('dictation', 'F8', press, 'push')).toBe('bound');
  expect(await asked()).toEqual([
    'keyword|unbind|, F8',
    `keyword|bindt|, F8, exec, ${CALL}.PttDown`,
    `keyword|bindrt|, F8, exec, ${CALL}.PttUp`,
  ]);
  await desktop.run('sh', ['-c', `${CALL}.PttDown && ${CALL}.PttUp`]);
  // A held key passes its phase as the second argument, while a tap passes no arguments at all.
  await expect
    .poll(() => press.mock.calls)
    .toEqual([
      [undefined, 'down'],
      [undefined, 'up'],
    ]);
  // These keys become `CTRL, Super_L`, a modifier standing as the key, which is turned down for
  // push mode before the compositor is asked.
  expect(await hyprland.registerKeybinding('dictation', 'Control+Super', press, 'push')).toBe(
    'modifier-only',
  );
});

describe('a refusal of the compositor leaves the old hotkey', () => {
  const tap = (keys: string) => `keyword|bind|${keys}, exec, ${CALL}.Toggle`;

  // The refused request itself is missing from each expected list. In the first row F8 is never
  // touched. In the second F9 was already bound when F8 could not be released, so F9 is given
  // back. In the third the keys are the same, so the tap on F8 was gone by then and is bound again
  // at the end.
  test.each([
    ['of the new keys', 'F9', 'tap', tap(', F9'), ['keyword|unbind|, F9', 'keyword|unbind|, F9']],
    [
      'to let go of the old keys',
      'F9',
      'tap',
      'keyword|unbind|, F8',
      ['keyword|unbind|, F9', tap(', F9'), 'keyword|unbind|, F9'],
    ],
    [
      'of the release',
      'F8',
      'push',
      `keyword|bindrt|, F8, exec, ${CALL}.PttUp`,
      [
        'keyword|unbind|, F8',
        `keyword|bindt|, F8, exec, ${CALL}.PttDown`,
        'keyword|unbind|, F8',
        tap(', F8'),
      ],
    ],
  ] as const)('%s', async (_, hotkey, mode, refused, requests) => {
    await hyprland.registerKeybinding('dictation', 'F8', nothing, 'tap');
    const binds = await file('orvane-binds.conf');
    await asked();
    await refuse(refused);
    expect(await hyprland.registerKeybinding('dictation', hotkey, nothing, mode)).toBe('refused');
    expect([await asked(), await file('orvane-binds.conf')]).toEqual([requests, binds]);
    // The second row refuses to release F8, which the closing after the test has to do.
    await refuse();
  });
});

describe("the user's own configuration", () => {
  test('keeps every line, its rights and its place behind a link', async () => {
    const dotfiles = join(desktop.home, 'dotfiles.conf');
    const load = `source = ${folder}/orvane-binds.conf`;
    // The load line starts at the top and must end up behind the last line that is not empty, with
    // the empty lines after it kept. The remark that names the file of binds stays, since it does
    // not begin with `source =`.
    await writeFile(
      dotfiles,
      `${load}\n# orvane-binds.conf is loaded above\nbind = SUPER, Q, killactive\n\n`,
    );
    // Set separately, because the mode of a newly written file is subject to the umask.
    await chmod(dotfiles, 0o664);
    await rm(join(folder, 'hyprland.conf'));
    await symlink(dotfiles, join(folder, 'hyprland.conf'));
    // The older header and a command without `--session` must still be recognised as ours and go,
    // while `# mine` and the bind for kitty stay.
    await write(
      'orvane-binds.conf',
      `# Orvane keybinds (managed automatically)
# If you delete this file, also remove the matching source line from your Hyprland config.
# mine
bind = SUPER, D, exec, ${CALL.replace('--session ', '')}.Toggle
bind = SUPER, T, exec, kitty
`,
    );
    await hyprland.registerKeybinding('dictation', 'F8', nothing, 'tap');
    expect(await readFile(dotfiles, 'utf8')).toBe(
      `# orvane-binds.conf is loaded above\nbind = SUPER, Q, killactive\n${load}\n\n`,
    );
    expect([await readlink(join(folder, 'hyprland.conf')), (await stat(dotfiles)).mode & 0o777]).toEqual([
      dotfiles,
      0o664,
    ]);
    expect(await file('orvane-binds.conf')).toBe(
      `${HEADER}# mine\nbind = SUPER, T, exec, kitty\nbind = , F8, exec, ${CALL}.Toggle\n`,
    );
  });

  test('is not touched when it could not be written back as it was', async () => {
    // The single byte `e4` followed by `r` is not valid UTF-8, so reading this as text and writing
    // it again would change it. The hotkey still counts as bound, for this session.
    const latin1 = Buffer.from('# Lautst\xe4rke\n', 'latin1');
    await writeFile(join(folder, 'hyprland.conf'), latin1);
    expect(await hyprland.registerKeybinding('dictation', 'F8', nothing, 'tap')).toBe('bound');
    expect(await readFile(join(folder, 'hyprland.conf'))).toEqual(latin1);
  });

  test('is never made; binds are written down once it is there', async () => {
    const status = () => hyprland.getHyprlandConfigStatus?.();
    const path = join(folder, 'hyprland.conf');
    await rm(path);
    expect(await hyprland.registerKeybinding('dictation', 'F8', nothing, 'tap')).toBe('bound');
    // Without a configuration to load it, the file of binds is not made either.
    expect([await readdir(folder), await status()]).toEqual([[], { path, canWrite: false }]);
    await write('hyprland.conf', '');
    // Nothing changes for the compositor here, but the earlier binds are still unsaved, so the
    // same registration writes them now.
    expect(await hyprland.registerKeybinding('dictation', 'F8', nothing, 'tap')).toBe('bound');
    expect([await file('hyprland.conf'), await status()]).toEqual([
      `source = ${folder}/orvane-binds.conf\n`,
      { path, canWrite: true },
    ]);
  });
});

test('a Lua configuration gets its binds in Lua, and the classic files lose theirs', async () => {
  await hyprland.registerKeybinding('dictation', 'F8', nothing, 'tap');
  // Closing removes the binds from the files. Writing the copies back afterwards leaves the folder
  // as a process would that ended without closing.
  const left = [await file('hyprland.conf'), await file('orvane-binds.conf')] as const;
  await hyprland.close();
  await write('hyprland.conf', left[0]);
  await write('orvane-binds.conf', left[1]);
  await write('hyprland.lua', 'hl.config({})\nreturn {\n  1,\n}\n-- the end\n');
  await asked();
  hyprland = (await open({ PROVIDER: 'lua' })).shortcuts as DesktopShortcuts;
  await hyprland.registerKeybinding('dictation', 'Alt+R', nothing, 'push');
  const down = `hl.bind("ALT + R", hl.dsp.exec_cmd("${CALL}.PttDown"), { transparent = true })`;
  const up = `hl.bind("ALT + R", hl.dsp.exec_cmd("${CALL}.PttUp"), { release = true, transparent = true })`;
  expect(await asked()).toEqual(['eval|hl.unbind("ALT + R")', `eval|${down}`, `eval|${up}`]);
  expect(await file('orvane-binds.lua')).toBe(`${HEADER.replaceAll('#', '--')}${down}\n${up}\n`);
  // The load line goes before the closing `return`, since Lua allows no statement after it. The
  // last line does not count as the end of a block, because it starts with `--`.
  expect(await file('hyprland.lua')).toBe(
    `hl.config({})\npcall(require, "${folder}/orvane-binds.lua")\nreturn {\n  1,\n}\n-- the end\n`,
  );
  // The classic file of binds is gone, and the line that loaded it has left `hyprland.conf`.
  expect([await readdir(folder), await file('hyprland.conf')]).toEqual([
    ['hyprland.conf', 'hyprland.lua', 'orvane-binds.lua'],
    'monitor = ,preferred,auto,1\n',
  ]);
});

test('hotkeys of a second process would call the first, so it gets none', async () => {
  // The shortcuts opened before the test still answer on the bus at this point.
  expect(await open()).toEqual({ shortcuts: null, shellReachesDesktop: false });
});
