import { readFileSync } from 'node:fs'
import type { Plugin } from 'vite'

export const licences = 'licences.txt'

/** Puts the licences of all libraries that go out into one file; what their packages leave open is written here. */
export default function licencesFile(): Plugin {
  return {
    name: 'licences',
    apply: 'build',
    config: () => ({ build: { license: { fileName: licences } } }),
    generateBundle: {
      order: 'post',
      handler(_, bundle) {
        const file = bundle[licences]
        if (file?.type === 'asset') file.source += readFileSync(new URL(licences, import.meta.url), 'utf8')
      },
    },
  }
}
