import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import type { ProgramOutcome, runProgram } from '../../../core/processes/runProgram.ts';
import { scratchFolder } from '../../../meetings/testing/madeAudio.ts';
import { getStatus, install, type Machine, uninstall } from './cliInstaller.ts';
import { readLoginShellPath } from './loginShellPath.ts';
import { isDirOnPath } from './searchPath.ts';
import { windowsUserPath } from './windowsUserPath.ts';

function setUp(changes: Partial<Machine> = {}) {
  const homedir = scratchFolder();
  const [cliDir, bin] = [join(homedir, 'resources/cli'), join(homedir, '.local/bin')];
  for (const folder of [cliDir, bin]) mkdirSync(folder, { recursive: true });
  for (const name of ['orvane', 'orvane.cmd']) writeFileSync(join(cliDir, name), '');
  writeFileSync(join(cliDir, 'main.cjs'), 'exports.main = async (args) => (console.log(args.join("|")), 0);');
  const machine: Machine = {
    ...{ platform: 'linux', homedir, cliDir, execPath: '/opt/node', env: { SHELL: '/bin/fish' } },
    ...{ appImage: null, readShellPath: async () => '/usr/bin:~/.local/bin/', userPath: null },
    ...{ packagedCommand: null, ...changes },
  };
  return { machine, command: join(bin, 'orvane') };
}

/** Keeps the value as the registry does. */
function playPowerShell(stored: string | null, failure?: Partial<ProgramOutcome>) {
  const registry = { kind: 'String', value: stored };
  const run: typeof runProgram = async (_program, _args, { env = {} } = {}) => {
    const outcome = { code: 0, stdout: 'OK', stderr: '', ended: 'itself', error: null, ...failure } as const;
    if (failure) return outcome;
    const { ORVANE_PATH_KIND: kind, ORVANE_PATH_VALUE: value = '' } = env;
    if (kind) Object.assign(registry, { kind, value: Buffer.from(value, 'base64').toString() });
    const read =
      registry.value === null
        ? 'ABSENT'
        : `OK ${registry.kind} ${Buffer.from(registry.value).toString('base64')}\r\n`;
    return kind ? outcome : { ...outcome, stdout: read };
  };
  return { registry, ...setUp({ platform: 'win32', userPath: windowsUserPath({}, run) }) };
}

it("replaces and removes an older build's link", async () => {
  const { machine, command } = setUp();
  symlinkSync('/gone/cli/orvane', command);
  expect(await getStatus(machine)).toMatchObject({
    installed: false,
    stale: true,
    onPath: true,
    pathHint: { file: '~/.config/fish/config.fish' },
  });
  await install(machine);
  expect(await getStatus(machine)).toMatchObject({
    installed: true,
    mcpConfig: { mcpServers: { orvane: { command: join(machine.cliDir, 'orvane'), args: ['mcp'] } } },
  });
  await uninstall(machine);
  expect(existsSync(command)).toBe(false);
  await expect(install({ ...machine, cliDir: '/none' })).rejects.toMatchObject({ code: 'unsupported' });
});

it('has nothing to install where a package of the system has brought the command', async () => {
  const { machine, command } = setUp();
  const packagedCommand = join(machine.homedir, 'orvane');
  symlinkSync(join(machine.cliDir, 'orvane'), packagedCommand);
  const packaged = { ...machine, packagedCommand };
  const [found, none] = [{ installed: true, packaged: true, target: packagedCommand }, { packaged: false }];
  expect(await getStatus(packaged)).toMatchObject(found);
  await install(packaged);
  expect(await getStatus(packaged)).toMatchObject({ ...none, installed: true, target: command });
});

it.each<[string, (path: string) => void]>([
  ['script', (path) => writeFileSync(path, '#!/bin/sh')],
  ['large program', (path) => writeFileSync(path, 'Orvane command-line tool'.padEnd(65_536))],
  ['link', (path) => symlinkSync('/bin/sh', path)],
  ['folder', (path) => mkdirSync(path)],
])("leaves somebody else's %s alone", async (_kind, lay) => {
  const { machine, command } = setUp();
  lay(command);
  for (const action of [install, uninstall])
    await expect(action(machine)).rejects.toMatchObject({ code: 'conflict' });
  expect((await getStatus(machine)).conflict).toBe(true);
});

it('gives an AppImage a script in place of a link, which hands every argument on', async () => {
  const { machine, command } = setUp();
  await install(machine);
  const appImage = join(machine.homedir, "Bo's Orvane.AppImage");
  writeFileSync(
    appImage,
    `#!/bin/sh\n[ "$ORVANE_SCRIPT_MODE" ] && APPDIR='${machine.homedir}' exec '${process.execPath}' "$@"`,
    { mode: 0o755 },
  );
  const packed = { ...machine, appImage };
  expect(await getStatus(packed)).toMatchObject({
    stale: true,
    mcpConfig: { mcpServers: { orvane: { command: appImage } } },
  });
  await install(packed);
  expect(await getStatus(packed)).toMatchObject({
    installed: true,
    mcpConfig: { mcpServers: { orvane: { command } } },
  });
  expect(execFileSync(command, ['--help', 'two words'], { encoding: 'utf8' })).toBe('--help|two words\n');
});

it.each([
  [null, 'ExpandString'],
  ['C:\\Bücher;;"C:\\a;b" ', 'String'],
])('adds its folder to the Windows Path %j and gives the Path back as it was', async (before, kind) => {
  const { machine, registry } = playPowerShell(before);
  await install(machine);
  const { dir, onPath, target } = await getStatus(machine);
  expect([registry, onPath]).toEqual([{ kind, value: before ? `${before};${dir}` : dir }, true]);
  expect(readFileSync(target, 'utf8')).toContain('orvane.cmd" %*\r\n');
  await uninstall(machine);
  expect(registry).toEqual({ kind, value: before ?? '' });
});

it.each<[Partial<ProgramOutcome>, string]>([
  [{ ended: 'timeout', code: null }, 'it timed out'],
  [{ code: 1, stderr: 'Access denied\r\nAt line 1' }, 'Access denied'],
  [{ stdout: 'OK DWord MQ==' }, 'unexpected value kind DWord'],
  [{ stdout: '' }, 'unexpected output'],
])('changes nothing when the Windows Path reads as %j', async (failure, detail) => {
  const { machine } = playPowerShell('C:\\kept', failure);
  await expect(install(machine)).rejects.toThrow(
    `Orvane couldn't read your user Path (${detail}). Nothing was changed.`,
  );
  expect((await getStatus(machine)).installed).toBe(false);
});

it('finds a folder on the Windows Path however it is written', () => {
  const account = { platform: 'win32', homedir: '', env: { LocalAppData: 'C:\\Users\\Bo\\Local' } } as const;
  expect(
    isDirOnPath('C:\\Users\\Bo\\Local\\Orvane\\bin', 'C:\\; "%LOCALAPPDATA%\\orvane\\BIN\\"', account),
  ).toBe(true);
});

it('reads the path among all that a login shell prints', async () => {
  const SHELL = join(scratchFolder(), 'shell');
  writeFileSync(SHELL, '#!/bin/sh\necho Welcome\nPATH=/from/profile\neval "$2"\necho Bye', { mode: 0o755 });
  expect([await readLoginShellPath({ SHELL }), await readLoginShellPath({ SHELL: '/no/such' })]).toEqual([
    '/from/profile',
    null,
  ]);
});
