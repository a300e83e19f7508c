import { readFileSync } from 'node:fs'
import type { Plugin } from 'vite'

export const licensesFileName = 'licences.txt'

/**
 * Collects the licenses of all bundled libraries in one file, and adds the texts that are missing from their packages.
 */
export default function licensesFile(): Plugin {
  return {
    name: 'licenses',
    apply: 'build',
    config: () => ({ build: { license: { fileName: licensesFileName } } }),
    generateBundle: {
      order: 'post',
      handler(_, bundle) {
        const file = bundle[licensesFileName]
        if (file?.type === 'asset')
          file.source += readFileSync(new URL(licensesFileName, import.meta.url), 'utf8')
      },
    },
  }
}
