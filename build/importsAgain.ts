import type { Plugin } from 'vite'

/** Has the page bring the files of what it imports later by itself: a browser never asks again for a script that hangs. */
export default function importsAgain(app: string): Plugin {
  return {
    name: 'imports-again',
    apply: 'build',
    transform: {
      filter: { id: /vite\/preload-helper/ },
      handler: () => ({
        code: `export { default as __vitePreload } from ${JSON.stringify(`${app}toolkit/importWith.ts`)}`,
        map: null,
      }),
    },
  }
}
