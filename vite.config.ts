import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

export default defineConfig({
  root: 'src/window',
  plugins: [react(), tailwindcss()],
  build: { outDir: '../../dist/window', emptyOutDir: true, target: 'chrome140', chunkSizeWarningLimit: 1500 },
});
