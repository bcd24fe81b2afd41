/*
 * Builds a menu in a closed shadow root, puts it on the page and returns at once, leaving
 * listeners behind that live as long as the menu. Clicks and keys both go through the same close,
 * which takes the menu and those listeners away before a choice is reported. A menu closed without
 * a choice reports nothing.
 */
import type { PageElement, PageKeyEvent, PageScope } from './pageScope.ts';

export interface PageMenuItem {
  label: string;
  separator: boolean;
  enabled: boolean;
  checked: boolean;
}

/** Draws a menu over the page, out of reach of its styles and scripts, and reports the index of the chosen item. */
export function popUpMenu(
  page: PageScope,
  items: readonly PageMenuItem[],
  at: { x: number; y: number },
  choose: (index: number) => void,
): void {
  const host = page.document.createElement('div');
  const shadow = host.attachShadow({ mode: 'closed' });
  const sheet = new page.CSSStyleSheet();
  // The initial values cut off what the menu would inherit from the page but leave custom
  // properties alone, so the page's --kit-raised and --color-foreground still colour it.
  sheet.replaceSync(`
    menu { all: initial; position: fixed; z-index: 2147483647; box-sizing: border-box; min-width: 120px; padding: 4px;
      border: 1px solid #8884; border-radius: 10px; color-scheme: inherit; background: var(--kit-raised, Canvas);
      color: var(--color-foreground, CanvasText); font: 13px/18px var(--font-sans, system-ui); box-shadow: 0 4px 16px #0004 }
    button { all: unset; display: block; box-sizing: border-box; width: 100%; padding: 5px 12px; border-radius: 5px }
    button:enabled:is(:hover, :focus) { background: #8883 }
    button:disabled { opacity: 0.5 }
    hr { border: 0; border-top: 1px solid #8884; margin: 4px 8px }
  `);
  shadow.adoptedStyleSheets = [sheet];

  const close = () => {
    host.remove();
    page.removeEventListener('pointerdown', close);
    page.removeEventListener('blur', close);
    page.removeEventListener('resize', close);
    page.removeEventListener('keydown', pressKey, { capture: true });
  };
  // Holds only enabled buttons, each with its place in items: after an enabled item and a
  // separator, the next enabled item is choice 1 but reports index 2.
  const choices: { entry: PageElement; index: number }[] = [];
  let marked = -1;
  const mark = (next: number) => {
    // Wraps round at both ends: with three choices, -1 becomes 2 and 3 becomes 0.
    marked = (next + choices.length) % choices.length;
    for (const { entry } of choices)
      entry.style.cssText = entry === choices[marked]?.entry ? 'background: #8883' : '';
  };
  // The text behind it has the focus, and must not get the keys that are meant for the menu
  const pressKey = (event: PageKeyEvent) => {
    if (!['ArrowDown', 'ArrowUp', 'Enter', ' ', 'Escape'].includes(event.key)) return close();
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.key === 'ArrowDown') return mark(marked + 1);
    // While nothing is marked, -1 counts as 0, so that the step up reaches the last choice and not
    // the one before it.
    if (event.key === 'ArrowUp') return mark(Math.max(marked, 0) - 1);
    close();
    const chosen = event.key === 'Escape' ? undefined : choices[marked];
    if (chosen) choose(chosen.index);
  };
  const menu = page.document.createElement('menu');
  items.forEach((item, index) => {
    const entry = page.document.createElement(item.separator ? 'hr' : 'button');
    if (!item.separator) {
      entry.textContent = `${item.checked ? '✓ ' : ''}${item.label}`;
      entry.disabled = !item.enabled;
      if (item.enabled) choices.push({ entry, index });
      entry.addEventListener('click', () => {
        close();
        choose(index);
      });
    }
    menu.append(entry);
  });
  // A press inside must not reach the page's pointerdown listener, which would remove the menu
  // before the click arrives.
  menu.addEventListener('pointerdown', (event) => event.stopPropagation());
  // The focus and the selection stay what the menu is about
  menu.addEventListener('mousedown', (event) => event.preventDefault());
  shadow.append(menu);
  page.document.documentElement.append(host);
  // The menu has to be in the document by now, or its offset sizes would be 0. Asked for at x 950
  // in a page 1000 wide, a menu of 120 moves to 880.
  const left = Math.max(0, Math.min(at.x, page.innerWidth - menu.offsetWidth));
  const top = Math.max(0, Math.min(at.y, page.innerHeight - menu.offsetHeight));
  menu.style.cssText = `left: ${left}px; top: ${top}px`;

  page.addEventListener('pointerdown', close);
  page.addEventListener('blur', close);
  page.addEventListener('resize', close);
  page.addEventListener('keydown', pressKey, { capture: true });
}
