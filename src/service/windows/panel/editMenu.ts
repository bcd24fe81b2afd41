/*
 * Gives a window its right-click menu: each request is turned into a list of entries, and an
 * entry's click sends its edit command back to the same window.
 */
import type { Translate } from '../../../shared/translate.ts';
import type { ContextMenuRequest, EditCommand, MenuItem, ShellWindow } from '../../../shell/index.ts';

/** What the right button offers in a page. Nothing where there is nothing to copy and nowhere to paste. */
export function offerEditMenu(window: ShellWindow, translate: Translate): void {
  const entry = (key: string, command: EditCommand, enabled = true): MenuItem => ({
    label: translate(key),
    enabled,
    click: () => window.edit(command),
  });
  const itemsFor = ({ editable, selectedText }: ContextMenuRequest): MenuItem[] => {
    // In a field, cut and copy stay listed but disabled without a selection; paste is enabled
    // whatever the clipboard holds, as nothing here looks at it.
    const hasSelection = selectedText !== '';
    if (!editable) return hasSelection ? [entry('menu.copy', 'copy')] : [];
    return [
      entry('menu.cut', 'cut', hasSelection),
      entry('menu.copy', 'copy', hasSelection),
      entry('menu.paste', 'paste'),
      { separator: true },
      entry('menu.selectAll', 'selectAll'),
    ];
  };
  window.on('context-menu', (request) => {
    const items = itemsFor(request);
    if (items.length > 0) window.popUpMenu(items, request);
  });
}
