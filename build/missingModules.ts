import type { Plugin } from 'vite'

/**
 * Replaces modules and exports that no longer exist with empty ones. Users may have a widget or theme of their own that
 * still imports them. After an update, only that widget or theme should fail, and not the whole application.
 */
export default function missingModules(app: string): Plugin {
  const missingIds = new Set<string>()
  const root = app.replace(/[^/]+\/$/, '')
  const nameOf = (id: string) =>
    id
      .replace(app, '')
      .replace(root, '')
      .replace(/\.\w+$/, '')
  return {
    name: 'missing-modules',
    apply: 'build',
    config: () => ({ build: { rolldownOptions: { shimMissingExports: true } } }),
    load: {
      // Modules that exist have an extension.
      filter: { id: /^[^\0]*\/[^./]+$/ },
      handler(id) {
        missingIds.add(id)
        return 'export default undefined'
      },
    },
    buildEnd() {
      for (const id of missingIds)
        for (const file of this.getModuleInfo(id)?.importers ?? [])
          console.warn(
            `${file.replace(app, 'app/')} may not work: it imports ${nameOf(id)}, which this version doesn't have.`,
          )
    },
    onLog(_, { code, exporter = '', binding }) {
      if (code !== 'SHIMMED_EXPORT') return true
      // The log doesn't say which file imports the name, but the type check does.
      if (!missingIds.has(exporter))
        console.warn(
          `A widget or theme of yours may not work: it imports ${binding} from ${nameOf(exporter)}, which this version doesn't have. "npm run types" shows where.`,
        )
      return false
    },
  }
}
