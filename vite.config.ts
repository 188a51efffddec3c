import { resolve } from 'node:path'
import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

const here = (path: string) => resolve(import.meta.dirname, path)

export const alias = [
  { find: /^@\//, replacement: `${here('ui')}/` },
  { find: /^@shell\//, replacement: `${here('shell')}/` },
]

/** The window's page. `scripts/build.mjs` builds the shell's parts with the same settings. */
export default defineConfig({
  root: here('ui'),
  base: './',
  plugins: [react(), tailwindcss()],
  resolve: { alias },
  worker: { format: 'es' },
  build: {
    target: 'es2023',
    // The files come from the same machine: their size costs next to nothing.
    reportCompressedSize: false,
    chunkSizeWarningLimit: 10_000,
  },
})
