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
  visible: boolean;
  rect: Rect;
}

/** Its bars are no X11 windows, and it names no work area. */
async function readRooms(): Promise<Rect[]> {
  const { stdout } = await run('swaymsg', ['--raw', '--type', 'get_workspaces']);
  const workspaces = JSON.parse(stdout) as Workspace[];
  return workspaces.filter(({ visible }) => visible).map(({ rect }) => rect);
}

export const sway: DesktopWay = { ...wlroots, floating: { ...wlroots.floating, moveManaged }, readRooms };
