import { join } from 'node:path';
import type { Plugin, Rolldown } from 'vite';
import { PAGE_QUERIES } from '../src/shared/windows/windowRole.ts';
import { modulesOf } from './modulesOf.ts';

/** The views that a user waits for, by the query of their page. */
const VIEWS = {
  [PAGE_QUERIES.pill]: '/ui/pill/PillPage.tsx',
  [PAGE_QUERIES['control-panel']]: '/ui/panel/AppRouter.tsx',
};

const WINDOW = join(import.meta.dirname, '../src/window');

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

const preloading = (filesByQuery: Record<string, string[]>) => `
for (const file of ${JSON.stringify(filesByQuery)}[location.search] ?? []) {
  const kind = file.endsWith('.css') ? { rel: 'preload', as: 'style' } : { rel: 'modulepreload' };
  document.head.append(Object.assign(document.createElement('link'), kind, { crossOrigin: '', href: '/' + file }));
}`;

/** A view's files are fetched and read beside the code that all windows share, not after it has run. */
export const preloadViews = (): Plugin => ({
  name: 'preload-views',
  apply: 'build',
  transformIndexHtml(_html, { bundle = {} }) {
    const files = Object.entries(VIEWS).map(([query, source]) => [query, filesOfView(bundle, source)]);
    return [{ tag: 'script', children: preloading(Object.fromEntries(files)) }];
  },
});
