import type { Plugin } from 'vite'

/**
 * Replaces modules that no longer exist with empty ones. Users may have a widget or theme of their own that still
 * imports such a module. After an update, only that widget or theme should fail, and not the whole application.
 */
export default function missingModules(app: string): Plugin {
  const missingIds = new Set<string>()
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
            `${file.replace(app, 'app/')} may not work: it imports ${id.replace(app, '')}, which this version doesn't have.`,
          )
    },
  }
}
