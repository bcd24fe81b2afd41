import type { PageScope } from './pageScope.ts';

export interface PageMenuRequest {
  x: number;
  y: number;
  selectedText: string;
  editable: boolean;
}

/** Takes the place of the browser's context menu, unless the page has its own. */
export function reportContextMenus(page: PageScope, report: (request: PageMenuRequest) => void): void {
  page.addEventListener('contextmenu', (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    const target = event.target as { closest?(selector: string): unknown };
    report({
      x: event.clientX,
      y: event.clientY,
      selectedText: page.getSelection()?.toString() ?? '',
      editable: Boolean(target.closest?.('input, textarea, [contenteditable=""], [contenteditable="true"]')),
    });
  });
}

/** Makes the browser ask before it closes the window, so that the service can hide it instead. */
export function askBeforeClosing(page: PageScope): void {
  page.addEventListener('beforeunload', (event) => event.preventDefault());
}

/** The browser would open a file that is dropped where the page does not take one. */
export function refuseStrayFiles(page: PageScope): void {
  for (const type of ['dragover', 'drop'] as const) {
    page.addEventListener(type, (event) => {
      if (event.defaultPrevented || !event.dataTransfer.types.includes('Files')) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'none';
    });
  }
}
