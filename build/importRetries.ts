import type { Plugin } from 'vite'

/** Lets `importWithFiles` load the files of dynamic imports, because browsers never request a script again if it hangs. */
export default function importRetries(app: string): Plugin {
  return {
    name: 'import-retries',
    apply: 'build',
    transform: {
      filter: { id: /vite\/preload-helper/ },
      handler: () => ({
        code: `export { default as __vitePreload } from ${JSON.stringify(`${app}toolkit/importWithFiles.ts`)}`,
        map: null,
      }),
    },
  }
}
