import type { Plugin } from 'vite'

/**
 * Reloads the page when a style sheet changes. Were the sheet exchanged alone, a widget that opens afterwards
 * would load the modules that lead to it once more, and find no application in them.
 */
export default function reloadForStyles(): Plugin {
  return {
    name: 'reload-for-styles',
    apply: 'serve',
    hotUpdate({ file, modules }) {
      if (!file.endsWith('.css') || !modules.length) return
      this.environment.hot.send({ type: 'full-reload' })
      return []
    },
  }
}
