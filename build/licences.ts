import { readFileSync } from 'node:fs'
import type { Plugin } from 'vite'

export const licences = 'licences.txt'

/**
 * Collects the licenses of all bundled libraries in one file, and adds the texts that are missing from their packages.
 */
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
