// The pill's page begins with a picture of the pill, as its user waits for that. What brings it to life follows.
import './ui/page.css';
import './ui/pill/dictationWindow.css';
import './ui/pill/drawing/pill.css';
import { START_SETTINGS } from '../shared/config/startSettings.ts';
import { bridge, holdPushes } from './bridge/index.ts';
import { isFirstRunCompleted, reportFirstRun } from './panel/firstRun.ts';
import { readPreference } from './preferences.ts';
import { pillAtRest } from './ui/pill/pillAtRest.tsx';
import { regionOf } from './ui/pill/pointer/inputRegionKeeper.ts';
import { showTheme } from './ui/showTheme.ts';

const pillIn = (root: HTMLElement) => root.querySelector<HTMLElement>('.voice-pill');

function drawPicture(root: HTMLElement): void {
  showTheme(readPreference('theme'));
  const position = readPreference('panelStartPosition') ?? '';
  root.innerHTML =
    new Map(Object.entries(pillAtRest)).get(position) ?? pillAtRest[START_SETTINGS.panelStartPosition];
}

/** The scripts that follow keep the page busy for longer than the picture takes to get onto the screen. */
const pictureIsDrawn = () => new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve)));

async function begin(root: HTMLElement): Promise<void> {
  const letPushesThrough = holdPushes();
  drawPicture(root);
  let isPressed = false;
  pillIn(root)?.addEventListener('mousedown', ({ button }) => {
    isPressed ||= button === 0;
  });
  if (bridge.getPlatform() === 'linux') void bridge.setMainWindowInputRegion(regionOf(pillIn(root), true));
  // For itself, as a start without the control panel must get its pill and its hotkeys, too
  reportFirstRun(isFirstRunCompleted());
  await pictureIsDrawn();

  const [{ viewListens }] = await Promise.all([import('./main.tsx'), import('./ui/pill/App.tsx')]);
  await viewListens;
  letPushesThrough();
  if (isPressed) pillIn(root)?.click();
}

const root = document.getElementById('root');
if (root) void begin(root);
