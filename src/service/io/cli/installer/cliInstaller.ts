import { existsSync, lstatSync, readFileSync, readlinkSync, realpathSync } from 'node:fs';
import { mkdir, rm, symlink, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { attempt } from '../../../../shared/attempt.ts';
import type { CliInstallStatus } from '../../../../shared/bridge/applicationRecords.ts';
import { codedError } from '../../../../shared/codedError.ts';
import type { Platform } from '../../../../shared/platform.ts';
import { applicationFolders, isPackaged } from '../../../core/processes/applicationFolders.ts';
import { ownAppImage } from '../../../core/processes/ownAppImage.ts';
import { lastingPath } from '../../../core/processes/packageFolder.ts';
import { type Build, buildMcpConfig, type InstallPlan, installPlan, SHIM_MARKER } from './installPlan.ts';
import { readLoginShellPath } from './loginShellPath.ts';
import { isDirOnPath, pathHint, withDirOnUserPath, withoutDirOnUserPath } from './searchPath.ts';
import { type UserPath, windowsUserPath } from './windowsUserPath.ts';

/** A larger file is somebody's program, and is never read. */
const LARGEST_SHIM_BYTES = 65_535;

export interface Machine extends Build {
  readShellPath(): Promise<string | null>;
  /** Only Windows has one. */
  userPath: UserPath | null;
  /** Where a package of the system puts the command. */
  packagedCommand: string | null;
}

type InstallState = 'absent' | 'current' | 'stale' | 'foreign';

export function thisMachine(platform: Platform): Machine {
  const { env, execPath } = process;
  const { resources, source } = applicationFolders();
  const installed = resources && join(resources, 'cli');
  return {
    platform,
    env,
    execPath,
    homedir: homedir(),
    cliDir: lastingPath(installed && existsSync(installed) ? installed : join(source, 'resources', 'cli')),
    appImage: platform === 'linux' && isPackaged() ? ownAppImage() : null,
    readShellPath: () => readLoginShellPath(env),
    userPath: platform === 'win32' ? windowsUserPath(env) : null,
    packagedCommand: platform === 'linux' ? '/usr/bin/orvane' : null,
  };
}

/** Ours are a link into the `cli` folder of any build, and a file with the marker. */
function stateOf({ file, dir, launcher, shim }: InstallPlan): InstallState {
  const found = attempt(() => lstatSync(file), null);
  if (!found) return 'absent';
  if (found.isSymbolicLink()) {
    const link = readlinkSync(file);
    if (!/(^|[\\/])cli[\\/]orvane$/.test(link)) return 'foreign';
    return shim === null && resolve(dir, link) === launcher ? 'current' : 'stale';
  }
  const text =
    found.isFile() && found.size <= LARGEST_SHIM_BYTES ? attempt(() => readFileSync(file, 'utf8'), '') : '';
  if (!text.includes(SHIM_MARKER)) return 'foreign';
  return text === shim ? 'current' : 'stale';
}

/** An earlier link of the user's own comes first on the path, and is his to remove. */
const isPackagedCommand = ({ packagedCommand }: Machine, { launcher }: InstallPlan): boolean =>
  packagedCommand !== null && attempt(() => realpathSync(packagedCommand) === realpathSync(launcher), false);

const isSupported = ({ launcher, script }: InstallPlan): boolean =>
  existsSync(launcher) && existsSync(script);

function assertOurs(plan: InstallPlan): void {
  if (stateOf(plan) !== 'foreign') return;
  throw codedError(`${plan.file} belongs to another program. Orvane left it alone.`, { code: 'conflict' });
}

async function terminalPath({ userPath, readShellPath, env }: Machine): Promise<string> {
  if (userPath) return (await userPath.read().catch(() => null))?.value ?? '';
  return [await readShellPath(), env.PATH].join(':');
}

export async function getStatus(machine: Machine): Promise<CliInstallStatus> {
  const plan = installPlan(machine);
  const state = stateOf(plan);
  const packaged = state === 'absent' && isPackagedCommand(machine, plan);
  return {
    platform: machine.platform,
    supported: isSupported(plan),
    installed: packaged || state === 'current',
    packaged,
    stale: state === 'stale',
    conflict: state === 'foreign',
    target: (packaged && machine.packagedCommand) || plan.file,
    dir: plan.dir,
    launcher: plan.launcher,
    onPath: packaged || isDirOnPath(plan.dir, await terminalPath(machine), machine),
    pathHint: pathHint(machine),
    mcpConfig: buildMcpConfig(machine, state === 'current'),
  };
}

/** The user's Path is read before anything is touched, so that a failed read changes nothing. */
async function changeCommand(
  machine: Machine,
  changePath: typeof withDirOnUserPath,
  changeFile: () => Promise<void>,
): Promise<void> {
  const plan = installPlan(machine);
  assertOurs(plan);
  const { kind, value } = (await machine.userPath?.read()) ?? { kind: 'ExpandString', value: '' };
  await changeFile();
  const changed = changePath(plan.dir, value, machine);
  if (changed !== value) await machine.userPath?.write({ kind, value: changed });
}

/** Needs no administrator. */
export async function install(machine: Machine): Promise<void> {
  const plan = installPlan(machine);
  const { dir, file, launcher, shim } = plan;
  if (!isSupported(plan))
    throw codedError(`The command-line tool isn't in this build (${machine.cliDir}).`, {
      code: 'unsupported',
    });
  await changeCommand(machine, withDirOnUserPath, async () => {
    await mkdir(dir, { recursive: true });
    await rm(file, { force: true });
    await (shim === null ? symlink(launcher, file) : writeFile(file, shim, { mode: 0o755 }));
  });
}

export const uninstall = (machine: Machine): Promise<void> =>
  changeCommand(machine, withoutDirOnUserPath, () => rm(installPlan(machine).file, { force: true }));
