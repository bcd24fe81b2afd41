import { fileURLToPath } from 'node:url';
import { PRODUCT_NAME } from '../../shared/brand.ts';
import type { FileFilter, OpenDialog, SaveDialog } from '../index.ts';
import { filePatterns } from './filePatterns.ts';
import { askPortal, type PortalOptions } from './portal.ts';
import type { SessionBus } from './sessionBus.ts';
import { startingPlace } from './startingPlace.ts';

/** The file dialogs of the desktop itself. They throw where it has none. */
export class PortalFiles {
  readonly #bus: SessionBus;

  constructor(bus: SessionBus) {
    this.#bus = bus;
  }

  open(dialog: OpenDialog, parent: string): Promise<string[] | null> {
    return this.#ask('OpenFile', dialog, parent, {
      directory: this.#bus.variant('b', dialog.folder ?? false),
      multiple: this.#bus.variant('b', dialog.multiple ?? false),
    });
  }

  async save(dialog: SaveDialog, parent: string): Promise<string | null> {
    const { name } = startingPlace(dialog.startAt);
    const options: PortalOptions = name ? { current_name: this.#bus.variant('s', name) } : {};
    return (await this.#ask('SaveFile', dialog, parent, options))?.[0] ?? null;
  }

  async #ask(
    member: string,
    { title = PRODUCT_NAME, startAt, filters = [] }: OpenDialog | SaveDialog,
    parent: string,
    options: PortalOptions,
  ): Promise<string[] | null> {
    const { granted, results } = await askPortal(this.#bus, {
      interface: 'org.freedesktop.portal.FileChooser',
      member,
      signature: 'ssa{sv}',
      body: [parent, title],
      options: { ...options, ...this.#common(startAt, filters) },
    });
    if (!granted) return null;
    return ((results.uris?.value ?? []) as string[]).map((uri) => fileURLToPath(uri));
  }

  #common(startAt: string | undefined, filters: FileFilter[]): PortalOptions {
    const { folder } = startingPlace(startAt);
    const byPattern = 0;
    const patterns = filters.map(({ name, extensions }) => [
      name,
      extensions.flatMap(filePatterns).map((pattern) => [byPattern, pattern]),
    ]);
    return {
      ...(folder && { current_folder: this.#bus.variant('ay', Buffer.from(`${folder}\0`)) }),
      ...(patterns.length > 0 && { filters: this.#bus.variant('a(sa(us))', patterns) }),
    };
  }
}
