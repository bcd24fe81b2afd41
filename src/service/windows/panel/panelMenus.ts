/*
 * Connects a window to two kinds of input: keys, looked up in a menu model and run from a table of
 * actions, and right-clicks, answered with a popup of edit commands. The zoom actions share one
 * factor, kept for as long as the listeners live. Call answerMenus once for each window, since a
 * second call would add a second set of listeners.
 */
import type { Translate } from '../../../shared/translate.ts';
import { actionOfKeys, controlPanelMenu, type MenuAction } from '../../../shared/windows/applicationMenu.ts';
import type { ContextMenuRequest, EditCommand, MenuItem, ShellWindow } from '../../../shell/index.ts';
import { isPackaged } from '../../core/processes/applicationFolders.ts';
import type { Desktop } from '../windowConfig.ts';

interface PanelMenuNeeds {
  desktop: Desktop;
  translate: Translate;
  openSettings(): void;
  /**
   * Asked only on the way into full screen; leaving it needs no permission.
   */
  mayGoFullScreen(): boolean;
}

/**
 * Must stay ascending: find takes the first step above the present zoom and findLast the last one
 * below, so from 1 they give 1.1 and 0.9.
 */
const ZOOM_STEPS = [0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2];

/** Empty where there is nothing to copy and nowhere to paste. */
function editMenu(
  window: ShellWindow,
  { editable, selectedText }: ContextMenuRequest,
  translate: Translate,
): MenuItem[] {
  const hasSelection = selectedText !== '';
  const entry = (key: string, command: EditCommand, enabled = true): MenuItem => ({
    label: translate(key),
    enabled,
    click: () => window.edit(command),
  });
  if (!editable) return hasSelection ? [entry('menu.copy', 'copy')] : [];
  return [
    entry('menu.cut', 'cut', hasSelection),
    entry('menu.copy', 'copy', hasSelection),
    entry('menu.paste', 'paste'),
    { separator: true },
    entry('menu.selectAll', 'selectAll'),
  ];
}

/** The window shows no menu bar: its entries are reached by their keys, and those that edit by the right button too. */
export function answerMenus(window: ShellWindow, needs: PanelMenuNeeds): void {
  const menu = controlPanelMenu({ platform: needs.desktop.platform, packaged: isPackaged() });
  let zoom = 1;
  // Past either end of ZOOM_STEPS the search gives undefined, and the default then keeps the
  // present factor: zooming in at 2 sets 2 again.
  const zoomTo = (factor = zoom) => {
    zoom = factor;
    window.setZoom(zoom);
  };
  // `load-failed` tells of a failure
  const reload = () => window.reload().catch(() => undefined);
  const actions: Partial<Record<MenuAction, () => unknown>> = {
    'open-settings': needs.openSettings,
    close: () => window.close(),
    reload,
    'force-reload': reload,
    'reset-zoom': () => zoomTo(1),
    'zoom-in': () => zoomTo(ZOOM_STEPS.find((step) => step > zoom)),
    'zoom-out': () => zoomTo(ZOOM_STEPS.findLast((step) => step < zoom)),
    'toggle-full-screen': () => window.setFullScreen(!window.fullScreen && needs.mayGoFullScreen()),
  };

  window.on('accelerator', (keys) => {
    const action = actionOfKeys(menu, keys);
    if (action) actions[action]?.();
  });
  window.on('context-menu', (request) => {
    const items = editMenu(window, request, needs.translate);
    if (items.length > 0) window.popUpMenu(items, request);
  });
}
