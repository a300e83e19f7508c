import { relative } from 'node:path'
import type { Plugin } from 'vite'

/**
 * Reloads the page when a style sheet changes, or a file that it reads while it runs: configurations, manifests,
 * texts. Were a sheet exchanged alone, a widget that opens afterwards would load the modules that lead to it once
 * more, and find no application in them.
 */
export default function reloadPage(app: string): Plugin {
  return {
    name: 'reload-page',
    apply: 'serve',
    hotUpdate({ file, modules }) {
      const isSheet = file.endsWith('.css') && modules.length > 0
      const isRead = file.endsWith('.json') && !relative(app, file).startsWith('..')
      if (!isSheet && !isRead) return
      this.environment.hot.send({ type: 'full-reload' })
      return []
    },
  }
}
