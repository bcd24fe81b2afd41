import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { buildValues } from './scripts/buildValues.mjs';
import { devServerPort } from './src/service/windows/devServer.ts';

export default defineConfig({
  root: 'src/window',
  plugins: [react(), tailwindcss()],
  define: buildValues,
  server: { port: devServerPort(), strictPort: true },
  build: {
    outDir: '../../dist/window',
    emptyOutDir: true,
    target: 'chrome140',
    chunkSizeWarningLimit: 1500,
    // So that each window loads only the files of icons that it draws
    rolldownOptions: { treeshake: { moduleSideEffects: [{ test: /\/kit\/icons\//, sideEffects: false }] } },
  },
});
