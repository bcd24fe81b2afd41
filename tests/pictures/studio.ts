// The application on the lived-in home, ready to show one scene after another.
import axe from 'axe-core';
import type { Page } from 'playwright-core';
import { makeLivedInHome } from '../data/livedInHome.ts';
import { launchOrvane, userDataOf } from '../desktop/orvane.ts';
import type { VirtualDesktop } from '../desktop/virtualDesktop.ts';
import type { Scene } from './scene.ts';

export const LOOKS = {
  light: { theme: 'light', language: 'en' },
  dark: { theme: 'dark', language: 'en' },
  arabic: { theme: 'light', language: 'ar' },
  german: { theme: 'light', language: 'de' },
  japanese: { theme: 'light', language: 'ja' },
};

export type Look = keyof typeof LOOKS;

const STORAGE = {
  onboardingCompleted: 'true',
  notesOnboardingComplete: 'true',
  sidebarCollapsed: 'false',
  'notesTree.expanded': '[]',
  'labels.view.compactHeader': 'false',
  'orvane.home.filter': 'all',
  uiLanguage: 'en',
};
const USUAL_SIZE = [1200, 800];
const QUIET_MS = 350;

const axeOptions = (hasOpenMenu: boolean): axe.RunOptions => ({
  resultTypes: ['violations'],
  rules: {
    // An open menu hides the page behind it and keeps the focus to itself, which the rule knows only of dialogs
    'aria-hidden-focus': { enabled: !hasOpenMenu },
  },
});

/** Runs before the page's own code, and changes its bridge in the last moment in which that can be changed. */
const GIVE_ANSWERS = `{
  const { freeze } = Object;
  Object.freeze = (made) => {
    if (!made?.getHomeDigest) return freeze(made);
    for (const [name, answer] of Object.entries(JSON.parse(sessionStorage.answers ?? '{}')))
      made[name] = name === 'getPlatform' ? () => answer : async () => answer;
    return freeze(made);
  };
}`;

const AXE_SPEC: axe.Spec = {
  rules: [
    // The numbers beside a folder or a label stand in its name as words, and initials are a picture of a person's name
    {
      id: 'label-content-name-mismatch',
      selector:
        ':is([aria-label], [aria-labelledby]):not([role=treeitem], :has(> .person-avatar:only-child))',
    },
    // The caret leads through a wide table of a text that can be edited
    {
      id: 'scrollable-region-focusable',
      selector: '*:not(select, textarea, [contenteditable] *)',
    },
  ],
};

const isPage = (shown: unknown): shown is Page => typeof Object(shown).screenshot === 'function';

/** Until nothing in it has changed for a moment, and at most for some seconds: a clock may tick on. */
const untilQuiet = (page: Page) =>
  page.evaluate(`new Promise((quiet) => {
    let timer = setTimeout(quiet, ${QUIET_MS});
    setTimeout(quiet, 4000);
    new MutationObserver(() => {
      clearTimeout(timer);
      timer = setTimeout(quiet, ${QUIET_MS});
    }).observe(document.body, { subtree: true, childList: true, attributes: true, characterData: true });
  }).then(() => document.fonts.ready).then(() => undefined)`);

/** Another window's write, as far as this page can tell. */
export const changeStorage = (page: Page, key: string, newValue: string) =>
  page.evaluate(
    (change) => {
      localStorage.setItem(change.key, change.newValue);
      dispatchEvent(new StorageEvent('storage', { ...change, storageArea: localStorage }));
    },
    { key, newValue },
  );

/** Text that is still fading in has too little contrast. The long animations are countdowns. */
const endAnimations = (page: Page) =>
  page.evaluate(() => {
    for (const animation of document.getAnimations())
      if (Number(animation.effect?.getComputedTiming().endTime) < 1000) animation.finish();
  });

/** What `axe-core` finds serious, one line for each element. */
export async function accessibilityFaults(page: Page): Promise<string[]> {
  await page.evaluate(axe.source);
  await endAnimations(page);
  const options = axeOptions(
    (await page.locator('.kit-surface:is([role=menu], [role=listbox])').count()) > 0,
  );
  const { violations } = await page.evaluate<axe.AxeResults>(
    `axe.configure(${JSON.stringify(AXE_SPEC)}), axe.run(${JSON.stringify(options)})`,
  );
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) =>
      nodes.map(
        ({ html, failureSummary }) =>
          `${id}: ${html.slice(0, 140)} ${failureSummary?.split('\n')[1]?.slice(0, 200)}`,
      ),
    );
}

export async function openStudio(desktop: VirtualDesktop) {
  makeLivedInHome(userDataOf(desktop));
  const orvane = await launchOrvane(desktop, { panel: true, storage: STORAGE });
  const panel = await orvane.window('control-panel');
  const window = await desktop.window('orvane-control-panel');
  // The application answers this question itself
  panel.on('dialog', () => undefined);
  await panel.addInitScript(GIVE_ANSWERS);

  let lastStorage: string[] = [];

  /** Scenes find their way by the English texts, so the language changes only once the scene stands. */
  async function show(scene: Scene, look: Look): Promise<Page> {
    const { theme, language } = LOOKS[look];
    // The scene before may have been one of the first run, which has frames of its own
    await orvane.bridge.setOnboardingWindowMode('restore');
    await desktop.run('xdotool', ['windowsize', window, ...(scene.size ?? USUAL_SIZE).map(String)]);
    await panel.mouse.move(0, 0);
    for (const key of lastStorage) await panel.evaluate((own) => localStorage.removeItem(own), key);
    lastStorage = Object.keys(scene.storage ?? {});
    for (const [key, value] of Object.entries({ ...STORAGE, theme, ...scene.storage }))
      await changeStorage(panel, key, value);
    await panel.evaluate(
      (answers) => sessionStorage.setItem('answers', answers),
      JSON.stringify(scene.answers ?? {}),
    );
    // Each scene begins without the uploads of the one before
    await orvane.bridge.keepUploads([]);
    await Promise.all([panel.waitForEvent('load'), panel.evaluate('setTimeout(() => location.reload())')]);
    await panel.locator('#root > *').first().waitFor();
    if (language === 'ar') await panel.evaluate(`document.dir = 'rtl'`);
    const shown = await scene.show(panel, orvane);
    const page = isPage(shown) ? shown : panel;
    if (language !== 'en') {
      await changeStorage(page, 'uiLanguage', language);
      await page.locator(`html[lang=${language}]`).waitFor({ state: 'attached' });
    }
    await untilQuiet(page);
    return page;
  }
  return { orvane, show };
}
