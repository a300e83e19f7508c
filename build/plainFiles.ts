import { readdirSync, readFileSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import type { Plugin } from 'vite'
import { isEnglishBundle, readBundle } from './translations.ts'

/** Files that administrators can read, edit, or replace in the built application. */
const paths = [
  'config.json',
  'configs',
  'images',
  'libs',
  'dynamic-modules',
  'widgets',
  'themes',
  ...['cs', 'transform', 'wkid', 'wkidDetails'].map((name) => `kesto/SpatialReference/${name}.json`),
  'corvane/controls/analysis/help',
  'corvane/nls',
  'kesto/controls/SymbolsInfo',
  'kesto/css/images',
  'kesto/images',
  'kesto/nls',
  'kesto/oauth-callback.html',
]

/** Copies configurations, manifests, texts, images, and styles to the built application, with the same paths. */
export default function plainFiles(app: string): Plugin {
  return {
    name: 'plain-files',
    apply: 'build',
    generateBundle() {
      for (const file of paths.flatMap((entry) => filesIn(join(app, entry)))) {
        const fileName = relative(app, file).split(sep).join('/')
        const content = readFileSync(file)
        // Browsers skip these marks in a style sheet, together with the next declaration.
        if (/\.(css|json)$/.test(file) && /^<{7} /m.test(content.toString()))
          this.error(`${file} has changes that git couldn’t merge. They are marked with "<<<<<<<".`)
        const source = isEnglishBundle(file) ? JSON.stringify(readBundle(file), null, 2) : content
        this.emitFile({ type: 'asset', fileName, source })
      }
    },
  }
}

function filesIn(path: string): string[] {
  if (/\.\w+$/.test(path)) return [path]
  return readdirSync(path, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile() && !/\.tsx?$|^\./.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name))
}
