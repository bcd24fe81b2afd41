import { join } from 'node:path';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { buildValues } from './scripts/buildValues.mjs';
import { madeAtBuild } from './scripts/madeAtBuild.ts';
import { FIRST_FILES, preloadViews, VIEW_FILES } from './scripts/preloadViews.ts';
import { devServerPort } from './src/service/windows/devServer.ts';

const OTHER_LANGUAGE = /\/locales\/(?!en\/)([\w-]+)\/.*\.json$/;

export default defineConfig({
  root: 'src/window',
  input: ['index.html', 'pill.html'].map((page) => join(import.meta.dirname, 'src/window', page)),
  plugins: [madeAtBuild(/\/pillAtRest\.tsx$/), react(), tailwindcss(), preloadViews()],
  define: buildValues,
  // The pages have an origin of their own, where no socket ends
  server: {
    port: devServerPort(),
    strictPort: true,
    hmr: { protocol: 'ws', host: 'localhost', clientPort: devServerPort() },
  },
  build: {
    outDir: '../../dist/window',
    emptyOutDir: true,
    target: 'chrome140',
    chunkSizeWarningLimit: 1500,
    rolldownOptions: {
      // So that each window loads only the files of icons that it draws
      treeshake: { moduleSideEffects: [{ test: /\/kit\/icons\//, sideEffects: false }] },
      // The first picture waits for these: one file for what all windows share, and one for each language
      output: {
        codeSplitting: {
          groups: [
            ...FIRST_FILES,
            { name: 'shared', tags: ['$initial'] },
            ...VIEW_FILES,
            { debugName: 'languages', name: (id) => OTHER_LANGUAGE.exec(id)?.[1] },
          ],
        },
      },
    },
  },
});
