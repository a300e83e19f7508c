import type { Plugin } from 'vite'

const marker = /--kesto-styles:\s*whole;?/

/**
 * Moves the marker in the application's style sheet to the very end, so that the page notices if the file was cut off.
 */
export default function stylesMarker(): Plugin {
  return {
    name: 'styles-marker',
    apply: 'build',
    generateBundle: {
      order: 'post',
      handler(_, bundle) {
        for (const file of Object.values(bundle)) {
          if (file.type !== 'asset' || !/^assets\/application-.*\.css$/.test(file.fileName)) continue
          file.source = `${String(file.source).replace(marker, '')}:root{--kesto-styles:whole}`
        }
      },
    },
  }
}
