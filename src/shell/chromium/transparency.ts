import type { MovingPicture } from '../page/movingPictures.ts';
import { KIND, pictureScript, SCRIPT_WORLD } from '../page/windowScript.ts';
import { decodePng } from '../png.ts';
import type { Compositor } from '../x11/compositor.ts';
import type { DesktopWindow } from '../x11/desktopWindow.ts';
import type { XServer } from '../x11/server.ts';
import { Skin } from '../x11/skin.ts';
import type { Session } from './debuggingPipe.ts';
import { outlineOf } from './outline.ts';

/** The browser drops frames while three of them are on their way to us. */
const LATE_MS = 40;
const REST_MS = 200;

/**
 * The browser paints application windows opaque, but its frames for debuggers keep their alpha. They are put over the
 * window; without a compositor the window is cut along them.
 */
export async function makeTransparent(
  server: XServer,
  window: DesktopWindow,
  session: Session,
  compositor: Compositor,
): Promise<Skin | null> {
  const skin = await Skin.cover(server, window.id);
  if (skin) takePictures(session, skin);
  let isFirst = true;
  let missed: NodeJS.Timeout | undefined;
  session.on('Page.screencastFrame', ({ data, sessionId, metadata }) => {
    session.tell('Page.screencastFrameAck', { sessionId });
    clearTimeout(missed);
    // what was dropped after this one may be how the page came to rest
    if (!isFirst && Date.now() - 1000 * metadata.timestamp > LATE_MS) missed = setTimeout(restart, REST_MS);
    isFirst = false;
    const bitmap = decodePng(Buffer.from(data, 'base64'));
    skin?.paint(bitmap);
    if (!skin || !compositor.runs) window.setOutline(outlineOf(bitmap));
  });
  const restart = () => {
    session.tell('Page.stopScreencast');
    isFirst = true;
    // every frame: of a page that comes to rest, one left out would be the last
    session.tell('Page.startScreencast', { format: 'png' });
  };
  // the frame of a resize is often left out until the next change; a fresh start always sends one
  session.on('Page.frameResized', restart);
  restart();
  const follow = () => {
    if (skin) window.setOutline(null);
    restart();
  };
  compositor.on('changed', follow);
  // A new window manager gives a window that was cut a whole frame, until it is cut again
  const { root, atoms } = server;
  const stopHearing = server.listen('PropertyNotify', ({ wid, atom }) => {
    if (wid === root && atom === atoms._NET_SUPPORTING_WM_CHECK) setTimeout(restart, REST_MS);
  });
  session.once('detached', () => {
    clearTimeout(missed);
    compositor.off('changed', follow);
    stopHearing();
  });
  return skin;
}

function takePictures(session: Session, skin: Skin): void {
  session.tell('Page.addScriptToEvaluateOnNewDocument', { source: pictureScript, worldName: SCRIPT_WORLD });
  session.on('Page.frameNavigated', () => skin.overlay(null));
  session.on('Runtime.bindingCalled', ({ payload }) => {
    if (!payload.startsWith(KIND.picture)) return;
    const picture = JSON.parse(payload.slice(1)) as MovingPicture | null;
    skin.overlay(picture && { ...picture, rgba: Buffer.from(picture.rgba, 'base64') });
  });
}
