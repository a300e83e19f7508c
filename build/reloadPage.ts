import { relative } from 'node:path'
import type { Plugin } from 'vite'

/**
 * Reloads the page when a style sheet changes, or a file that the page reads at runtime: a configuration, manifest, or
 * text. If only the style sheet were replaced, widgets that open later would load a second copy of the modules that
 * import it, which don't know the application.
 */
export default function reloadPage(app: string): Plugin {
  return {
    name: 'reload-page',
    apply: 'serve',
    hotUpdate({ file, modules }) {
      const isSheet = file.endsWith('.css') && modules.length > 0
      const isRuntimeFile = file.endsWith('.json') && !relative(app, file).startsWith('..')
      if (!isSheet && !isRuntimeFile) return
      this.environment.hot.send({ type: 'full-reload' })
      return []
    },
  }
}
