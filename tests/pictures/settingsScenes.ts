/*
 * Describes the pictures of the settings: each page from its top and from further places, then the
 * sheets and dialogs that its controls open. `scene` opens a page and presses controls, `place`
 * opens a page and scrolls to a section, and `on` takes a finished scene and draws it as on
 * another system. The onboarding scenes use `on` too. All of them reach a page through
 * `openSettings`, which finds it by its section id.
 */
import type { Page } from 'playwright-core';
import { goTo, type Scene } from './scene.ts';

/** The places from which all of each page is seen, beside its top. */
const PAGES = {
  general: ['insights'],
  shortcuts: [],
  dictation: ['mic-language', 'translation'],
  meetings: ['starting', 'consent'],
  assistant: ['chat'],
  notes: ['files'],
  models: ['add-language'],
  account: [],
  privacy: ['history'],
  advanced: [],
};

/**
 * `:visible` is Playwright's own and not CSS, so this selector works only in locators.
 */
const CONTROL = ':is(button, [role=tab]):visible';

/** Opens a page of the settings, and presses the controls with these names one after another. */
export async function openSettings(panel: Page, page: string, ...controls: string[]): Promise<void> {
  await goTo(panel, 'Settings');
  await panel.locator(`[data-section-id=${page}]`).click();
  for (const name of controls) {
    // The last dialog in the document is taken as the top one. Locators are resolved when they are
    // used, so each name is looked for in what the press before it opened: `Choose a model:
    // Summary` on the page, then `Your server` in the sheet.
    const top = panel.locator('.kit-dialog, [role=dialog]').last();
    const named = top.locator(CONTROL).filter({ hasText: name });
    // A control matches by its label or by text it contains. With `or` the first match goes by the
    // order in the document, so a match by label has no priority over one by text.
    await top.getByLabel(name).and(top.locator(CONTROL)).or(named).first().click();
  }
}

/**
 * The name need not be that of the page: `narrow` on `dictation` becomes `settings-narrow`.
 */
const scene = (name: string, page: string, ...controls: string[]): Scene => ({
  name: `settings-${name}`,
  show: (panel) => openSettings(panel, page, ...controls),
});

/**
 * The anchor is the id of an element within the page and also ends the name, as in
 * `settings-general-insights`.
 */
const place = (page: string, anchor: string): Scene => ({
  name: `settings-${page}-${anchor}`,
  async show(panel) {
    await openSettings(panel, page);
    await panel
      .locator(`[data-settings-page=${page}] #${anchor}`)
      .evaluate((section) => void section.scrollIntoView());
  },
});

/**
 * The keys are names of bridge methods, and these values are what the windows get instead of the
 * answers of the machine they run on. `on` puts them in place of a scene's own answers and does
 * not merge the two.
 */
const OTHER_SYSTEMS: Record<'mac' | 'windows', Scene['answers']> = {
  mac: {
    getPlatform: 'darwin',
    checkAccessibilityPermission: false,
    checkPasteTools: { platform: 'darwin', available: true },
    checkSystemAudioAccess: { granted: false, status: 'not-determined', mode: 'native' },
    checkScreenRecordingAccess: { granted: false, status: 'denied', supported: true },
    getEffectiveDefaultHotkey: 'GLOBE',
  },
  windows: { getPlatform: 'win32', getEffectiveDefaultHotkey: 'Control+Super' },
};

/** The scene as the windows draw it on another system, where nothing is allowed yet. */
export const on = (system: keyof typeof OTHER_SYSTEMS, shown: Scene): Scene => ({
  ...shown,
  name: `${shown.name}-${system}`,
  answers: OTHER_SYSTEMS[system],
});

/**
 * Each page gives one scene for its top and one for each anchor, so the ten pages with their nine
 * anchors make nineteen. `shortcuts` has an empty list and gives only `settings-shortcuts`.
 */
export const SETTINGS_SCENES: Scene[] = [
  ...Object.entries(PAGES).flatMap(([page, anchors]) => [
    scene(page, page),
    ...anchors.map((anchor) => place(page, anchor)),
  ]),
  { ...scene('narrow', 'dictation'), size: [720, 600] },
  {
    name: 'settings-search',
    async show(panel) {
      await openSettings(panel, 'general');
      await panel.getByRole('combobox', { name: 'Search settings' }).fill('model');
    },
  },
  scene('hotkey', 'shortcuts', 'Change F8'),
  scene('languages', 'dictation', 'You speak'),
  scene('sheet-local-speech', 'dictation', 'Choose a model: Transcribe', 'All models'),
  scene('sheet-cloud-speech', 'dictation', 'Choose a model: Transcribe', 'Your API key'),
  scene('sheet-cloud-language', 'dictation', 'Choose a model: Tidy up', 'Your API key', 'Anthropic'),
  scene('sheet-server', 'meetings', 'Choose a model: Summary', 'Your server'),
  scene('sheet-after-meeting', 'meetings', 'Choose a model: After it ends'),
  scene('sheet-instructions', 'dictation', 'Edit instructions', 'Customize'),
  scene('sheet-instructions-test', 'assistant', 'Edit assistant', 'Test', 'Run Test'),
  scene('sheet-chat-instructions', 'assistant', 'Edit chat'),
  scene('sheet-key', 'models', 'Add key'),
  scene('sheet-acknowledgements', 'advanced', 'Acknowledgements'),
  scene('sheet-reset', 'advanced', 'Reset…'),
  scene('voice-detection', 'advanced', 'Show'),
  on('mac', scene('general', 'general')),
  on('mac', scene('hotkey', 'shortcuts', 'Change F8')),
  on('mac', place('privacy', 'permissions')),
  on('windows', scene('hotkey', 'shortcuts', 'Change F8')),
  on('windows', place('privacy', 'permissions')),
];
