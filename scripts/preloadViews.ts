import { join } from 'node:path';
import type { Plugin, Rolldown } from 'vite';
import { PAGES } from '../src/shared/windows/windowRole.ts';
import { modulesOf } from './modulesOf.ts';

/** The views that a user waits for. */
const VIEWS = { pill: '/ui/pill/App.tsx', panel: '/ui/panel/AppRouter.tsx' };

const WINDOW = join(import.meta.dirname, '../src/window');

const PILL_PAGE = ['pill.html', 'pill.ts'].map((file) => join(WINDOW, file));
let modulesOfPillPage: Set<string> | undefined;

/** What the pill's first picture takes. The other page loads it, too, but for the beginning, which acts by itself. */
export const FIRST_FILES = ['first', 'beginning'].map((kind) => ({
  debugName: kind,
  name(id: string, graph: Rolldown.ChunkingContext): string | null {
    modulesOfPillPage ??= modulesOf(PILL_PAGE, graph);
    const own = PILL_PAGE.includes(id) ? 'beginning' : 'first';
    return own === kind && modulesOfPillPage.has(id) ? kind : null;
  },
}));

let modulesByView: Array<Set<string>> | undefined;

/**
 * Each file takes its way through the service, so a view comes in two: what both need, and what it alone does. A group
 * takes along what its modules import, so the common one goes first.
 */
export const VIEW_FILES = ['views', 'view'].map((kind) => ({
  debugName: kind,
  name(id: string, graph: Rolldown.ChunkingContext): string | null {
    modulesByView ??= Object.values(VIEWS).map((view) => modulesOf([join(WINDOW, view)], graph));
    const [inPill, inPanel] = modulesByView.map((modules) => modules.has(id));
    if (kind === 'views') return inPill && inPanel ? kind : null;
    return inPill ? 'pill' : inPanel ? 'panel' : null;
  },
}));

/** A chunk's file, its styles, and the same of all that it imports. */
function filesOf(bundle: Rolldown.OutputBundle, name: string, found = new Set<string>()): Set<string> {
  const chunk = bundle[name];
  if (chunk?.type !== 'chunk' || chunk.isEntry || found.has(name)) return found;
  for (const file of [name, ...(chunk.viteMetadata?.importedCss ?? [])]) found.add(file);
  for (const imported of chunk.imports) filesOf(bundle, imported, found);
  return found;
}

function filesOfView(bundle: Rolldown.OutputBundle, source: string): string[] {
  const view = Object.values(bundle).find(
    (chunk) => chunk.type === 'chunk' && chunk.moduleIds.some((id) => id.endsWith(source)),
  );
  if (!view) throw new Error(`No view is built from ${source}`);
  return [...filesOf(bundle, view.fileName)];
}

const preloading = (files: string[]) => `
if (location.pathname + location.search === '${PAGES['control-panel']}') for (const file of ${JSON.stringify(files)}) {
  const kind = file.endsWith('.css') ? { rel: 'preload', as: 'style' } : { rel: 'modulepreload' };
  document.head.append(Object.assign(document.createElement('link'), kind, { crossOrigin: '', href: '/' + file }));
}`;

/**
 * The panel's files are fetched and read beside the code that all windows share, not after it has run. Those of the pill
 * would hold up its first picture.
 */
export const preloadViews = (): Plugin => ({
  name: 'preload-views',
  apply: 'build',
  transformIndexHtml(_html, { bundle = {}, path }) {
    if (path === PAGES.pill) return [];
    return [{ tag: 'script', children: preloading(filesOfView(bundle, VIEWS.panel)) }];
  },
});
