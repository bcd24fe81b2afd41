import { access, constants, mkdir } from 'node:fs/promises';
import { Scope } from '../../shared/async/scope.ts';
import type { CreateShell } from '../index.ts';
import { singleInstance } from '../singleInstance.ts';
import { ChromiumShell } from './chromiumShell.ts';

/** Windows that show pages of one Chromium, on a desktop that speaks X11. */
export const createShell: CreateShell = async (options, argv) => {
  await mkdir(options.userData, { recursive: true });
  // The user can mend this, but not by the path in the lock's own failure
  await access(options.userData, constants.W_OK);
  const early: string[][] = [];
  let secondLaunch = (again: string[]) => void early.push(again);
  const instance = await singleInstance(options.userData, argv, (again) => secondLaunch(again));
  if (!instance) return null;
  const scope = new Scope();
  scope.own(instance);
  try {
    const shell = await ChromiumShell.start(options, scope);
    secondLaunch = (again) => void shell.emit('second-launch', again);
    setImmediate(() => early.forEach(secondLaunch)); // whoever awaits the shell listens by then
    return shell;
  } catch (failure) {
    await scope.stop();
    throw failure;
  }
};
