import { fileURLToPath } from 'node:url';
import type { Variant } from '@jellybrick/dbus-next';
import { deferred } from '../../shared/async/deferred.ts';
import type { FileFilter, OpenDialog, SaveDialog } from '../index.ts';
import type { SessionBus } from './sessionBus.ts';
import { startingPlace } from './startingPlace.ts';

const PORTAL = 'org.freedesktop.portal.Desktop';
const PATH = '/org/freedesktop/portal/desktop';
const CHOSEN = 0;

type Options = Record<string, Variant>;

/** The file dialogs of the desktop itself. They throw where it has none. */
export class PortalFiles {
  readonly #bus: SessionBus;
  #requests = 0;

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
    const options: Options = name ? { current_name: this.#bus.variant('s', name) } : {};
    return (await this.#ask('SaveFile', dialog, parent, options))?.[0] ?? null;
  }

  /** The answer comes as a signal from an object whose path follows from our name and a token of our choice. */
  async #ask(
    member: string,
    { title = '', startAt, filters = [] }: OpenDialog | SaveDialog,
    parent: string,
    options: Options,
  ): Promise<string[] | null> {
    const token = `orvane${++this.#requests}`;
    const sender = this.#bus.name.slice(1).replaceAll('.', '_');
    const request = `${PATH}/request/${sender}/${token}`;
    const answer = deferred<string[] | null>();
    const stop = await this.#bus.listen('org.freedesktop.portal.Request', 'Response', ({ path, body }) => {
      const [outcome, results] = body as [number, { uris?: Variant<string[]> }];
      if (path !== request) return;
      answer.resolve(
        outcome === CHOSEN ? (results.uris?.value ?? []).map((uri) => fileURLToPath(uri)) : null,
      );
    });
    try {
      await this.#bus.call({
        destination: PORTAL,
        path: PATH,
        interface: 'org.freedesktop.portal.FileChooser',
        member,
        signature: 'ssa{sv}',
        body: [parent, title, { ...options, ...this.#common(token, startAt, filters) }],
      });
      return await answer.promise;
    } finally {
      stop();
    }
  }

  #common(token: string, startAt: string | undefined, filters: FileFilter[]): Options {
    const { folder } = startingPlace(startAt);
    const byPattern = 0;
    const patterns = filters.map(({ name, extensions }) => [
      name,
      extensions.map((extension) => [byPattern, extension === '*' ? '*' : `*.${extension}`]),
    ]);
    return {
      handle_token: this.#bus.variant('s', token),
      ...(folder && { current_folder: this.#bus.variant('ay', Buffer.from(`${folder}\0`)) }),
      ...(patterns.length > 0 && { filters: this.#bus.variant('a(sa(us))', patterns) }),
    };
  }
}
