import { createHash } from 'node:crypto'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, isAbsolute, join, relative } from 'node:path'
import type { Plugin } from 'vite'
import { firstTextsOf } from './translations.ts'
import { gather, fileName as manifests } from './widgetManifests.ts'

/**
 * Keeps in the built application what people have put or changed there by hand: widgets, configurations, texts. A list
 * of what was built, in `listFile`, tells it from the rest; what is made by every build anew is never theirs.
 */
export default function ownFiles(listFile: string): Plugin {
  let folder = ''
  let isPassing = false
  let kept = ''
  let names: string[] = []
  return {
    name: 'own-files',
    apply: 'build',
    configResolved({ root, build }) {
      folder = join(root, build.outDir)
      // Tests and measurements build for themselves, and the list stays what it is.
      isPassing = isAbsolute(build.outDir)
    },
    buildStart() {
      if (isPassing) return
      const built = existsSync(listFile) ? JSON.parse(readFileSync(listFile, 'utf8')) : null
      names = built?.folder === folder ? filesIn(folder).filter((name) => isOwn(name, built.files)) : []
      if (!names.length) return
      kept = mkdtempSync(join(tmpdir(), 'own-files-'))
      copy(names, folder, kept)
    },
    writeBundle: {
      order: 'post',
      sequential: true,
      handler: () => {
        if (isPassing) return
        const files = Object.fromEntries(filesIn(folder).map((name) => [name, digestOf(join(folder, name))]))
        mkdirSync(dirname(listFile), { recursive: true })
        writeFileSync(listFile, JSON.stringify({ folder, files }))
        if (!names.length) return
        copy(names, kept, folder)
        rmSync(kept, { recursive: true, force: true })
        repeat()
        console.log(`Kept as they were put there by hand: ${names.join(', ')}`)
      },
    },
  }

  function isOwn(name: string, files: Record<string, string>): boolean {
    const isMade = /^(assets|nls)\//.test(name) || name === manifests
    return !isMade && files[name] !== digestOf(join(folder, name))
  }

  /** What the page reads in one file at its start says what the kept ones say. */
  function repeat(): void {
    const place = `${folder}/`
    try {
      const repeated = { ...firstTextsOf(place), [manifests]: gather(place) }
      for (const [name, text] of Object.entries(repeated)) writeFileSync(place + name, text)
    } catch (error) {
      console.warn(`What you changed there shows later than it could: ${(error as Error).message}`)
    }
  }
}

function filesIn(folder: string): string[] {
  if (!existsSync(folder)) return []
  return readdirSync(folder, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)).replaceAll('\\', '/'))
}

function copy(names: string[], from: string, to: string): void {
  for (const name of names) cpSync(join(from, name), join(to, name), { recursive: true })
}

function digestOf(file: string): string {
  return createHash('sha256').update(readFileSync(file)).digest('base64')
}
