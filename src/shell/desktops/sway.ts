import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import type { Point, Rect } from '../index.ts';
import type { DesktopWay } from './desktopWay.ts';
import { wlroots } from './wlroots.ts';

const run = promisify(execFile);

/** It puts a floating window into the middle whatever that asks for, and moves it only by its own command. */
async function moveManaged(window: number, { x, y }: Point): Promise<void> {
  await run('swaymsg', ['--quiet', `[id=${window}] move absolute position ${x} ${y}`]);
}

interface Workspace {
  focused: boolean;
  visible: boolean;
  rect: Rect;
}

async function readWorkspaces(): Promise<Workspace[]> {
  const { stdout } = await run('swaymsg', ['--raw', '--type', 'get_workspaces']);
  return JSON.parse(stdout);
}

/** Its bars are no X11 windows, and it names no work area. */
const readRooms = async (): Promise<Rect[]> =>
  (await readWorkspaces()).filter(({ visible }) => visible).map(({ rect }) => rect);

const findUser = async (): Promise<Point | null> =>
  (await readWorkspaces()).find(({ focused }) => focused)?.rect ?? null;

export const sway: DesktopWay = {
  ...wlroots,
  floating: { ...wlroots.floating, moveManaged },
  readRooms,
  findUser,
};
