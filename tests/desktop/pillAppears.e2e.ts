// The pill stands on the screen before the scripts that bring it to life have been read.
import { afterEach, beforeEach, expect, it } from 'vitest';
import { reply, XServer } from '../../src/shell/x11/server.ts';
import { type Application, startApplication } from './application.ts';
import { onSmallRecogniser } from './meetingRecorder.ts';
import { prepareHome } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

/** Wide, as a busy window manager may show the browser's new window for a moment, on the left. */
const SCREEN = { width: 2600, height: 900 };
const CORNER = { x: 2490, y: 780, width: 110, height: 120 };
let desktop: VirtualDesktop;
let server: XServer;
let application: Application | undefined;

beforeEach(async () => {
  desktop = await startVirtualDesktop({ ...SCREEN, sound: true });
  process.env.DISPLAY = desktop.env.DISPLAY;
  server = await XServer.connect();
});
afterEach(async () => {
  await application?.quit();
  server.stop();
  await desktop.stop();
});

/** The corner in which the pill stands. */
async function corner(): Promise<string> {
  const { x, y, width, height } = CORNER;
  const wholePixels = 2;
  const { data } = await reply<{ data: Buffer }>((done) =>
    server.x.GetImage(wholePixels, server.root, x, y, width, height, 0xffffffff, done),
  );
  return data.toString('base64');
}

/** What is seen there, one after the other, from the bare desktop until the living pill rests. */
async function picturesOfStart(): Promise<string[]> {
  const pictures = [await corner()];
  application = startApplication(desktop, ['--hidden'], { DICTATION_KEY: 'F8' });
  for (let end = Infinity; Date.now() < end; ) {
    const picture = await corner();
    if (picture !== pictures.at(-1)) pictures.push(picture);
    if (end === Infinity && application.log.includes('Orvane has started')) end = Date.now() + 2000;
  }
  return pictures;
}

it.each([
  ['in the dark on a scaled display', { theme: 'dark' }, 144],
  ['in a language that runs to the left', { uiLanguage: 'ar' }, 96],
] as const)('looks from the first moment as it will, %s', async (_where, settings, dpi) => {
  const resources = ['-f', 'RESOURCE_MANAGER', '8s', '-set', 'RESOURCE_MANAGER', `Xft.dpi: ${dpi}`];
  await desktop.run('xprop', ['-root', ...resources]);
  await prepareHome(desktop, { settings });
  expect(await picturesOfStart()).toHaveLength(2);
});

it('takes a press from the moment in which it is seen', async () => {
  const { env } = await onSmallRecogniser(desktop);
  await prepareHome(desktop);
  const bare = await corner();
  application = startApplication(desktop, ['--hidden'], { DICTATION_KEY: 'F8', ...env });
  await expect.poll(corner, { interval: 5 }).not.toBe(bare);
  await desktop.run('xdotool', ['mousemove', '2564', '864', 'click', '1']);
  await application.waitFor('Recording started');
});
