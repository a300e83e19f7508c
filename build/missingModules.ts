import type { ESTree, Plugin, Rolldown } from 'vite'

const missingPrefix = '\0missing:'

/**
 * Replaces modules and exports that no longer exist with empty ones. Users may have a widget or theme of their own that
 * still imports them. After an update, only that widget or theme should fail, and not the whole application.
 */
export default function missingModules(app: string): Plugin {
  const root = app.replace(/[^/]+\/$/, '')
  const isInExtension = (id = '') => /^(dynamic-modules|libs|themes|widgets)\//.test(id.replace(app, ''))
  /** The names of missing exports that widgets and themes import, each followed by the ID of its module. */
  const missingExports = new Set<string>()
  return {
    name: 'missing-modules',
    apply: 'build',
    config: () => ({ build: { rolldownOptions: { shimMissingExports: true } } }),
    resolveId: {
      // Runs only if no other plugin has found the module.
      order: 'post',
      // The colon hides the extension. Otherwise, other plugins would look for a style sheet or an image.
      handler: (source, importer) =>
        isInExtension(importer) ? `${missingPrefix}${source.replace(app, '').replace(root, '')}:` : null,
    },
    load: {
      filter: { id: /^\0missing:/ },
      handler: () => 'export default undefined',
    },
    buildEnd: {
      // `moduleGroups` needs to know which modules are outdated.
      sequential: true,
      async handler() {
        for (const id of this.getModuleIds()) {
          if (!isInExtension(id) || !/\.m?[jt]sx?$/.test(id)) continue
          const module = this.getModuleInfo(id)!
          const missing = await findMissingImports(this, module, missingExports)
          module.meta.isOutdated = missing.length > 0
          for (const name of missing)
            console.warn(
              `${id.replace(app, 'app/')} may not work: it imports ${name}, which this version doesn't have.`,
            )
        }
      },
    },
    onLog(_, { code, exporter = '', binding }) {
      if (code !== 'SHIMMED_EXPORT') return true
      // Some imports can't be found in advance.
      if (!exporter.startsWith(missingPrefix) && !missingExports.has(`${binding} ${exporter}`))
        console.warn(
          `A widget or theme may not work: a file imports ${binding} from ${exporter.replace(app, 'app/')}, which this version doesn't have.`,
        )
      return false
    },
  }
}

/** Lists the modules and exports that a module imports, but that don't exist. Adds the exports to `missingExports`. */
async function findMissingImports(
  context: Rolldown.PluginContext,
  { id, code, importedIds, dynamicallyImportedIds }: Rolldown.ModuleInfo,
  missingExports: Set<string>,
): Promise<string[]> {
  const missing = [...new Set([...importedIds, ...dynamicallyImportedIds])]
    .filter((imported) => imported.startsWith(missingPrefix))
    .map((imported) => imported.slice(missingPrefix.length, -1))
  for (const node of context.parse(code ?? '').body) {
    if (!('specifiers' in node) || !node.source) continue
    const source = node.source.value
    const imported = await context.resolve(source, id)
    const exports = imported && findExports(context, imported.id)
    if (!exports) continue
    for (const name of node.specifiers.flatMap(nameOf)) {
      if (exports.has(name)) continue
      missing.push(`${name} from ${source}`)
      missingExports.add(`${name} ${imported.id}`)
    }
  }
  return missing
}

/** The names of a module's exports, including those from `export *`. Undefined if they can't be known. */
function findExports(context: Rolldown.PluginContext, id: string): Set<string> | undefined {
  const names = new Set<string>()
  const ids = new Set([id])
  // The loop also visits the modules that it adds.
  for (const id of ids) {
    const { exports = [], inputFormat, importedIds = [] } = context.getModuleInfo(id) ?? {}
    // Other modules don't list all their exports.
    if (inputFormat !== 'es' || id.startsWith(missingPrefix)) return undefined
    for (const name of exports) names.add(name)
    if (exports.includes('*')) for (const next of importedIds) ids.add(next)
  }
  return names
}

/** The name of an export that a statement imports or exports again. There is none for `* as name`. */
function nameOf(specifier: ESTree.ImportDeclarationSpecifier | ESTree.ExportSpecifier): string | [] {
  if (specifier.type === 'ImportNamespaceSpecifier') return []
  if (specifier.type === 'ImportDefaultSpecifier') return 'default'
  const name = specifier.type === 'ImportSpecifier' ? specifier.imported : specifier.local
  return 'name' in name ? name.name : name.value
}
