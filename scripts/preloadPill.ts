import type { Plugin, Rolldown } from 'vite';

const PILL_VIEW = '/ui/pill/PillPage.tsx';

/** A chunk's file, its styles, and the same of all that it imports. */
function filesOf(bundle: Rolldown.OutputBundle, name: string, found = new Set<string>()): Set<string> {
  const chunk = bundle[name];
  if (chunk?.type !== 'chunk' || chunk.isEntry || found.has(name)) return found;
  for (const file of [name, ...(chunk.viteMetadata?.importedCss ?? [])]) found.add(file);
  for (const imported of chunk.imports) filesOf(bundle, imported, found);
  return found;
}

/** The pill's page is the one without a query. */
const preloading = (files: string[]) => `
if (!location.search) for (const file of ${JSON.stringify(files)}) {
  const kind = file.endsWith('.css') ? { rel: 'preload', as: 'style' } : { rel: 'modulepreload' };
  document.head.append(Object.assign(document.createElement('link'), kind, { crossOrigin: '', href: '/' + file }));
}`;

/** The pill's files are fetched and read beside the code that all windows share, not after it has run. */
export const preloadPill = (): Plugin => ({
  name: 'preload-pill',
  apply: 'build',
  transformIndexHtml(_html, { bundle = {} }) {
    const view = Object.values(bundle).find(
      (chunk) => chunk.type === 'chunk' && chunk.moduleIds.some((id) => id.endsWith(PILL_VIEW)),
    );
    if (!view) return [];
    return [{ tag: 'script', children: preloading([...filesOf(bundle, view.fileName)]) }];
  },
});
