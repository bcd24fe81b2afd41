import type { ShellOptions } from '../../shell/index.ts';

type Serve = ShellOptions['serve'];

/** What the pages' origin serves beside the pages. The shell starts before the areas that answer for these paths. */
export class PageRoutes {
  readonly #routes: Array<[prefix: string, serve: Serve]> = [];
  readonly #pages: Serve;

  constructor(pages: Serve) {
    this.#pages = pages;
  }

  add(prefix: string, serve: Serve): void {
    this.#routes.push([prefix, serve]);
  }

  readonly serve: Serve = (request) => {
    const route = this.#routes.find(([prefix]) => request.url.pathname.startsWith(prefix));
    return (route?.[1] ?? this.#pages)(request);
  };
}
