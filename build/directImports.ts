import { posix } from 'node:path'
import { decode, encode } from '@jridgewell/sourcemap-codec'
import type { Plugin, Rolldown } from 'vite'

/** The file that contains a module, and the name of its default export there. */
interface ExportTarget {
  fileName: string
  name: string
}

/**
 * If a module shares a file with others, the build adds a small file for `import()` that only passes it on. Here, the
 * import loads the shared file directly, which saves a request for each widget's class, template, and style.
 */
export default function directImports(): Plugin {
  return {
    name: 'direct-imports',
    apply: 'build',
    generateBundle: {
      // Run before the build determines which files an import needs.
      order: 'pre',
      handler(_, bundle) {
        const chunks = Object.values(bundle).filter((file) => file.type === 'chunk')
        const targets = new Map(chunks.flatMap((chunk) => findTarget(chunk) ?? []))
        for (const chunk of chunks) redirect(chunk, targets)
      },
    },
  }
}

function findTarget({ fileName, code }: Rolldown.OutputChunk): [[string, ExportTarget]] | undefined {
  const [, name, path] = /^export\s*{\s*([\w$]+) as default\s*}\s*from\s*"([^"]+)";?\s*$/.exec(code) ?? []
  return name && path ? [[fileName, { fileName: resolve(fileName, path), name }]] : undefined
}

function redirect(chunk: Rolldown.OutputChunk, targets: Map<string, ExportTarget>): void {
  const mappings = decode(chunk.map?.mappings ?? '')
  const lines = chunk.code.split('\n').map((line, index) => {
    let shift = 0
    return line.replace(/\bimport\([`'"]([^`'"]+)[`'"]\)/g, (match, path: string, column: number) => {
      const target = targets.get(resolve(chunk.fileName, path))
      if (!target) return match
      const file = posix.relative(posix.dirname(chunk.fileName), target.fileName)
      const direct = `import("./${file}").then(e=>({default:e.${target.name}}))`
      const growth = direct.length - match.length
      // Update the source map for the rest of the line.
      for (const segment of mappings[index] ?? []) if (segment[0] > column + shift) segment[0] += growth
      shift += growth
      return direct
    })
  })
  chunk.code = lines.join('\n')
  chunk.dynamicImports = chunk.dynamicImports.map((name) => targets.get(name)?.fileName ?? name)
  if (chunk.map) chunk.map.mappings = encode(mappings)
}

function resolve(from: string, path: string): string {
  return posix.join(posix.dirname(from), path)
}
