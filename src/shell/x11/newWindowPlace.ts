import { delay } from '../../shared/async/delay.ts';
import type { Point } from '../index.ts';
import { reply, type XServer } from './server.ts';
import { WindowHints } from './windowHints.ts';

const INPUT_OUTPUT = 1;
const VIEWABLE = 2;
/** A busy desktop takes three seconds to show any new window. */
const PLACED_MS = 5000;
const LOOK_MS = 5;

/**
 * Where the window manager puts what newly appears: on the display where the user works. It is asked with a window that
 * nobody sees, and that takes no focus. Null where it does not answer in time.
 */
export async function newWindowPlace(server: XServer): Promise<Point | null> {
  const { x, root, atoms } = server;
  const id = x.AllocID();
  x.CreateWindow(id, root, 0, 0, 1, 1, 0, 0, INPUT_OUTPUT, 0, {});
  const hints = await WindowHints.read(server, id);
  hints.setFrameless();
  hints.setFocusable(false);
  server.setNumbers(id, '_NET_WM_WINDOW_TYPE', 'ATOM', [atoms._NET_WM_WINDOW_TYPE_SPLASH]);
  server.setNumbers(id, '_NET_WM_USER_TIME', 'CARDINAL', [0]);
  server.setNumbers(id, '_NET_WM_WINDOW_OPACITY', 'CARDINAL', [0]);
  const states = [atoms._NET_WM_STATE_SKIP_TASKBAR, atoms._NET_WM_STATE_SKIP_PAGER];
  server.setNumbers(id, '_NET_WM_STATE', 'ATOM', states);
  x.MapWindow(id);
  try {
    for (const end = Date.now() + PLACED_MS; Date.now() < end; await delay(LOOK_MS)) {
      const { mapState } = await reply<{ mapState: number }>((done) => x.GetWindowAttributes(id, done));
      if (mapState !== VIEWABLE) continue;
      const place = await reply<{ destX: number; destY: number }>((done) =>
        x.TranslateCoordinates(id, root, 0, 0, done),
      );
      return { x: place.destX, y: place.destY };
    }
    return null;
  } finally {
    x.DestroyWindow(id);
  }
}
