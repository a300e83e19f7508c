import type { Plugin, Rolldown } from 'vite'

/**
 * Puts the first script into the start page, and links there to everything that it imports later. The browser then
 * requests all of it at once, and the code of the tools a little later.
 */
export default function startPreloads(): Plugin {
  return {
    name: 'start-preloads',
    apply: 'build',
    generateBundle: {
      order: 'post',
      handler(_, bundle) {
        const page = bundle['index.html']
        if (page?.type !== 'asset') return
        const toolsChunk = Object.values(bundle).find(
          (file) => file.type === 'chunk' && file.name === 'start',
        )
        const source = String(page.source).replace(
          "toolsFile = ''",
          `toolsFile = '${toolsChunk?.fileName ?? ''}'`,
        )
        page.source = source.replace(
          /<script type="module"[^>]* src="\.\/(assets\/[^"]+)"><\/script>/,
          (tag, name: string) => {
            const chunk = bundle[name]
            if (chunk?.type !== 'chunk') return tag
            delete bundle[name]
            delete bundle[`${name}.map`]
            return [
              `<script type="module">${inlineCode(chunk)}</script>`,
              ...createPreloadLinks(chunk, bundle),
            ].join('\n    ')
          },
        )
      },
    },
  }
}

/**
 * Adjusts the paths of imports to the page's folder. Removes the lists of files to preload, because the page has them.
 */
function inlineCode({ code, fileName }: Rolldown.OutputChunk): string {
  const folder = fileName.replace(/[^/]+$/, '')
  return code
    .replace(/\n?\/\/# sourceMappingURL=.*\s*$/, '')
    .replace(/const __vite__mapDeps=.*\n/, '')
    .replace(/__vite__mapDeps\(\[[\d,]*\]\)/g, '[]')
    .replace(/(["'`])\.\//g, `$1./${folder}`)
}

function createPreloadLinks(chunk: Rolldown.OutputChunk, bundle: Rolldown.OutputBundle): string[] {
  const seen = new Set(chunk.imports)
  const chunks = chunk.dynamicImports.flatMap((name) => withImports(name, bundle, seen))
  const sheets = new Set(chunks.flatMap(({ viteMetadata }) => [...(viteMetadata?.importedCss ?? [])]))
  return [
    ...chunks.map(({ fileName }) => `<link rel="modulepreload" crossorigin href="./${fileName}">`),
    ...[...sheets].map((fileName) => `<link rel="stylesheet" crossorigin href="./${fileName}">`),
  ]
}

function withImports(name: string, bundle: Rolldown.OutputBundle, seen: Set<string>): Rolldown.OutputChunk[] {
  const chunk = bundle[name]
  if (seen.has(name) || chunk?.type !== 'chunk') return []
  seen.add(name)
  return [chunk, ...chunk.imports.flatMap((next) => withImports(next, bundle, seen))]
}
