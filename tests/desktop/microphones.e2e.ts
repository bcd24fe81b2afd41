import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest';
import { buildPage } from './buildPage.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

let desktop: VirtualDesktop;
let browser: Browser;
let page: Page;

const pactl = (...args: string[]) => desktop.run('pactl', args);
/** Answers how to unplug it. */
async function plugIn(name: string, label: string): Promise<() => Promise<unknown>> {
  const properties = `source_properties='device.description="${label}"'`;
  const source = ['master=vmicpipe.monitor', `source_name=${name}`, properties];
  const module = await pactl('load-module', 'module-remap-source', ...source);
  return () => pactl('unload-module', module.trim());
}

/** The microphones that the browser listens to, as the sound server tells. */
async function heard(): Promise<string[]> {
  const list = async (what: string) => JSON.parse(await pactl('--format=json', 'list', what));
  const [sources, outputs] = await Promise.all([list('sources'), list('source-outputs')]);
  const names = outputs
    .filter((output: { properties: object }) => JSON.stringify(output.properties).includes('Chromium'))
    .map(
      ({ source }: { source: number }) =>
        sources.find(({ index }: { index: number }) => index === source).name,
    );
  // One that is opened anew is open twice for a moment
  return [...new Set<string>(names)];
}

const engine = (call: string) => page.evaluate(`engine.${call}`);

/** Until the microphone is closed, which the browser does in its own time. */
async function cancel(): Promise<void> {
  await engine('cancel()');
  await expect.poll(heard).toEqual([]);
}

beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false, sound: true });
  await plugIn('desk', 'Desk Microphone');
  const show = await buildPage('tests/desktop/microphonesPage.ts');
  browser = await chromium.launch({
    executablePath: '/usr/bin/chromium',
    env: desktop.env as Record<string, string>,
    args: ['--no-sandbox', '--autoplay-policy=no-user-gesture-required', '--use-fake-ui-for-media-stream'],
  });
  page = await (await browser.newContext({ permissions: ['microphone'] })).newPage();
  await show(page);
  await page.waitForFunction('globalThis.engine');
});
afterEach(cancel);
afterAll(async () => {
  await browser?.close();
  await desktop?.stop();
});

it("records from the system's default, also when the user changes it between or during dictations", async () => {
  await engine('start()');
  expect(await heard()).toEqual(['vmic']);
  await pactl('set-default-source', 'desk');
  await expect.poll(heard).toEqual(['desk']);
  await cancel();
  await pactl('set-default-source', 'vmic');
  await engine('start()');
  expect(await heard()).toEqual(['vmic']);
});

it('records from the chosen microphone, goes on with the default when it is unplugged, and finds it again', async () => {
  const unplug = await plugIn('usb', 'USB Microphone');
  await expect
    .poll(() => page.evaluate('navigator.mediaDevices.enumerateDevices().then((all) => JSON.stringify(all))'))
    .toContain('USB Microphone');
  await engine("choose('USB Microphone')");
  await engine('start()');
  expect(await heard()).toEqual(['usb']);
  await unplug();
  await expect.poll(heard).toEqual(['vmic']);
  await cancel();
  // Another socket gives it another name
  await plugIn('usb-2', 'USB Microphone');
  await expect
    .poll(async () => {
      await cancel();
      await engine('start()');
      return heard();
    })
    .toEqual(['usb-2']);
});
