import { type Plugin, runnerImport } from 'vite';

/** Nothing but a page can use them. */
const withoutStyles: Plugin = {
  name: 'without-styles',
  enforce: 'pre',
  resolveId: { filter: { id: /\.css$/ }, handler: () => '\0no-styles' },
  load: { filter: { id: /^\0no-styles$/ }, handler: () => '' },
};

/** Puts the values that a module exports in its place, so that the page doesn't load what it takes to make them. */
export const madeAtBuild = (id: RegExp): Plugin => ({
  name: 'made-at-build',
  apply: 'build',
  enforce: 'pre',
  load: {
    filter: { id },
    async handler(file) {
      const { module } = await runnerImport<Record<string, unknown>>(file, {
        configFile: false,
        plugins: [withoutStyles],
      });
      const values = Object.entries(module).map(
        ([name, value]) => `export const ${name} = ${JSON.stringify(value)};`,
      );
      return { code: values.join('\n'), moduleType: 'js' };
    },
  },
});
