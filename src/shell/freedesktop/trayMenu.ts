/*
 * Serves a menu over the bus as a tree of numbered items. `set` flattens the tree into one list,
 * and an item's place in that list is the number under which the desktop asks for it and reports
 * clicks on it. Each `set` numbers everything afresh, raises the revision and signals it, so that
 * the desktop fetches the layout again.
 */
import type { Variant } from '@jellybrick/dbus-next';
import type { MenuItem } from '../index.ts';
import type { ServedObject, SessionBus } from './sessionBus.ts';

const INTERFACE = 'com.canonical.dbusmenu';
const ROOT = 0;

type Properties = Record<string, Variant>;
type Layout = [id: number, properties: Properties, children: Variant[]];

/** A menu that the desktop draws: it asks for the items and tells which was chosen. */
export class TrayMenu {
  readonly #bus: SessionBus;
  readonly #path: string;
  #revision = 1;
  /** Every item by its number, in the order of reading; number 0 is the menu itself. */
  #items: MenuItem[] = [{}];

  constructor(bus: SessionBus, path: string) {
    this.#bus = bus;
    this.#path = path;
    // The fields have their first values by now, so a request before the first `set` finds an
    // empty menu.
    bus.serve(path, this.#served());
  }

  set(items: MenuItem[]): void {
    const menu: MenuItem = { items };
    // An item comes before its children, and those before its next sibling: for A, B with child C,
    // and D, the numbers are A 1, B 2, C 3 and D 4.
    const withChildren = (item: MenuItem): MenuItem[] => [item, ...(item.items ?? []).flatMap(withChildren)];
    this.#items = withChildren(menu);
    this.#revision += 1;
    this.#bus.emit(this.#path, INTERFACE, 'LayoutUpdated', 'ui', [this.#revision, ROOT]);
  }

  #served(): ServedObject {
    const variant = (signature: string, value: unknown) => this.#bus.variant(signature, value);
    return {
      interface: INTERFACE,
      properties: {
        Version: () => variant('u', 3),
        TextDirection: () => variant('s', 'ltr'),
        Status: () => variant('s', 'normal'),
        IconThemePath: () => variant('as', []),
      },
      methods: {
        GetLayout: {
          answers: 'u(ia{sv}av)',
          run: (parent: number, depth: number) => [this.#revision, this.#layout(this.#items[parent], depth)],
        },
        GetGroupProperties: {
          answers: 'a(ia{sv})',
          run: (ids: number[]) => {
            // An empty list asks for every item. Numbers that no item has are left out of the
            // answer.
            const wanted = ids.length > 0 ? ids : this.#items.map((_, id) => id);
            return [
              wanted.flatMap((id) => (this.#items[id] ? [[id, this.#properties(this.#items[id])]] : [])),
            ];
          },
        },
        GetProperty: {
          answers: 'v',
          // The reply must carry a variant, so an unknown item or property is answered with an
          // empty text.
          run: (id: number, name: string) => [
            this.#properties(this.#items[id] ?? {})[name] ?? variant('s', ''),
          ],
        },
        Event: { answers: '', run: (id: number, kind: string) => this.#happened(id, kind) },
        EventGroup: {
          answers: 'ai',
          run: (events: [number, string][]) => {
            for (const [id, kind] of events) this.#happened(id, kind);
            return [[]];
          },
        },
        AboutToShow: { answers: 'b', run: () => [false] },
        AboutToShowGroup: { answers: 'aiai', run: () => [[], []] },
      },
    };
  }

  #happened(id: number, kind: string): unknown[] {
    // Other kinds of event are ignored, and so are clicks on numbers or items without an action.
    if (kind === 'clicked') this.#items[id]?.click?.();
    return [];
  }

  /** A depth of -1 means all levels. */
  #layout(item: MenuItem = {}, depth: number): Layout {
    // Counting down from -1 never reaches 0, so the whole tree is followed. At 0 the children are
    // left out, yet the item still says that it has a submenu.
    const children = depth === 0 ? [] : (item.items ?? []);
    // An unknown parent arrives as undefined and becomes an empty item; the list doesn't hold
    // that, so -1 is raised to 0. Items are found by identity, not by their content.
    return [
      Math.max(ROOT, this.#items.indexOf(item)),
      this.#properties(item),
      children.map((child) => this.#bus.variant('(ia{sv}av)', this.#layout(child, depth - 1))),
    ];
  }

  #properties(item: MenuItem): Properties {
    const variant = (signature: string, value: unknown) => this.#bus.variant(signature, value);
    if (item.separator) return { type: variant('s', 'separator') };
    // `checked: false` gives a checkmark that is off, whereas leaving `checked` out gives an item
    // with no checkmark at all.
    return {
      label: variant('s', (item.label ?? '').replaceAll('_', '__')), // a single one would mark a key
      enabled: variant('b', item.enabled ?? true),
      ...(item.checked !== undefined && {
        'toggle-type': variant('s', 'checkmark'),
        'toggle-state': variant('i', item.checked ? 1 : 0),
      }),
      ...(item.items && { 'children-display': variant('s', 'submenu') }),
    };
  }
}
