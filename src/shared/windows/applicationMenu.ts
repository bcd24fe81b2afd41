// The menus as data. Where windows have no menu bar, their pages still answer the accelerators.
import type { Platform } from '../platform.ts';

/** Done by the platform, with its own label unless the entry has one. */
export type StandardAction =
  | 'about'
  | 'services'
  | 'hide'
  | 'hide-others'
  | 'show-all'
  | 'quit'
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'paste-and-match-style'
  | 'delete'
  | 'select-all'
  | 'start-speaking'
  | 'stop-speaking'
  | 'reload'
  | 'force-reload'
  | 'toggle-developer-tools'
  | 'reset-zoom'
  | 'zoom-in'
  | 'zoom-out'
  | 'toggle-full-screen'
  | 'minimize'
  | 'close'
  | 'bring-all-to-front'
  | 'window';

export type MenuAction = StandardAction | 'open-settings' | 'open-documentation';

/** A label is a key of the translations, a title a fixed word. */
export type MenuEntry =
  | 'separator'
  | StandardAction
  | { action: MenuAction; label: string; accelerator?: string }
  | { label: string; items: readonly MenuEntry[] }
  | { title: string; items: readonly MenuEntry[] };

interface MenuFacts {
  platform: Platform;
  /** Shipped builds leave out what opens their pages for inspection. */
  packaged: boolean;
  /** The build names a page with the documentation. */
  hasHelp?: boolean;
}

const settings = (accelerator: string): MenuEntry => ({
  action: 'open-settings',
  label: 'menu.settings',
  accelerator,
});

const macApplicationMenu: MenuEntry = {
  label: 'menu.appLabel',
  items: [
    'about',
    'separator',
    settings('Command+,'),
    'separator',
    'services',
    'separator',
    'hide',
    'hide-others',
    'show-all',
    'separator',
    { action: 'quit', label: 'menu.quit' },
  ],
};

const helpMenu: MenuEntry = {
  label: 'menu.help',
  items: [{ action: 'open-documentation', label: 'menu.learnMore' }],
};

const viewMenu = (packaged: boolean): MenuEntry => ({
  title: 'View',
  items: [
    ...(packaged ? [] : (['reload', 'force-reload', 'toggle-developer-tools', 'separator'] as const)),
    'reset-zoom',
    'zoom-in',
    'zoom-out',
    'separator',
    'toggle-full-screen',
  ],
});

/** Until there is a control panel. Only a Mac has a bar without a window. */
export const mainMenu: readonly MenuEntry[] = [macApplicationMenu];

export function controlPanelMenu({ platform, packaged, hasHelp }: MenuFacts): readonly MenuEntry[] {
  if (platform !== 'darwin') {
    const close: MenuEntry = { action: 'close', label: 'menu.closeWindow' };
    return [
      { label: 'menu.file', items: [settings('Ctrl+,'), 'separator', close] },
      {
        title: 'Edit',
        items: ['undo', 'redo', 'separator', 'cut', 'copy', 'paste', 'separator', 'select-all'],
      },
      viewMenu(packaged),
    ];
  }
  return [
    macApplicationMenu,
    {
      title: 'Edit',
      items: [
        'undo',
        'redo',
        'separator',
        'cut',
        'copy',
        'paste',
        'paste-and-match-style',
        'delete',
        'select-all',
        'separator',
        { label: 'menu.speech', items: ['start-speaking', 'stop-speaking'] },
      ],
    },
    viewMenu(packaged),
    {
      title: 'Window',
      items: ['minimize', 'close', 'separator', 'bring-all-to-front', 'separator', 'window'],
    },
    ...(hasHelp ? [helpMenu] : []),
  ];
}

/** What the platforms give their standard entries. Those of the Edit menu are the text fields' own. */
const STANDARD_KEYS: Partial<Record<MenuAction, readonly string[]>> = {
  close: ['Ctrl+W'],
  reload: ['Ctrl+R'],
  'force-reload': ['Ctrl+Shift+R'],
  'reset-zoom': ['Ctrl+0'],
  'zoom-in': ['Ctrl++', 'Ctrl+Shift++', 'Ctrl+='],
  'zoom-out': ['Ctrl+-'],
  'toggle-full-screen': ['F11'],
};

/** The entry of a menu that these keys choose. */
export function actionOfKeys(menu: readonly MenuEntry[], keys: string): MenuAction | undefined {
  const actions = menu.map((entry) => {
    if (entry === 'separator') return undefined;
    if (typeof entry === 'object' && 'items' in entry) return actionOfKeys(entry.items, keys);
    const { action, accelerator } =
      typeof entry === 'string' ? { action: entry, accelerator: undefined } : entry;
    return accelerator === keys || STANDARD_KEYS[action]?.includes(keys) ? action : undefined;
  });
  return actions.find(Boolean);
}
