import { createHash } from 'node:crypto'
import { copyFileSync, existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { isAbsolute, join, relative } from 'node:path'
import type { Plugin, Rolldown } from 'vite'
import { firstTextsOf } from './translations.ts'
import { gather, fileName as manifests } from './widgetManifests.ts'

/** What was built, beside it: new packages or another place for the application don't part the two. */
const list = '.built-files.json'

/**
 * Leaves in the built application what people have put or changed there by hand: widgets, configurations, texts. A list
 * of what was built tells it from the rest. Pages and scripts belong to the sources that they were made of.
 */
export default function ownFiles(): Plugin {
  let folder = ''
  let isPassing = false
  let known: Record<string, string> = {}
  let kept: Record<string, string> = {}
  const inPlace = (name: string) => join(folder, name)
  const isChanged = (name: string) =>
    name in known && existsSync(inPlace(name)) && known[name] !== digestOf(readFileSync(inPlace(name)))
  return {
    name: 'own-files',
    apply: 'build',
    // Tests and measurements build for themselves, into folders that are theirs.
    config: ({ build }) => ({ build: { emptyOutDir: isAbsolute(build!.outDir!) } }),
    configResolved({ root, build }) {
      folder = join(root, build.outDir)
      isPassing = isAbsolute(build.outDir)
    },
    generateBundle: {
      order: 'post',
      handler(_, bundle) {
        if (isPassing) return
        known = existsSync(inPlace(list)) ? JSON.parse(readFileSync(inPlace(list), 'utf8')) : {}
        kept = {}
        for (const [name, file] of Object.entries(bundle)) {
          if (isMade(name) || file.type === 'chunk' || !isChanged(name)) continue
          kept[name] = digestOf(file.source)
          delete bundle[name]
        }
        for (const name of Object.keys(bundle).filter((name) => isPage(name) && isChanged(name))) {
          copyFileSync(inPlace(name), inPlace(`${name}.before`))
          console.log(`${name} is new. As you had changed it, it lies beside it: ${name}.before`)
        }
      },
    },
    writeBundle: {
      order: 'post',
      sequential: true,
      handler(_, bundle) {
        if (isPassing) return
        removeOld(bundle)
        const built = Object.keys(bundle).map((name) => [name, digestOf(readFileSync(inPlace(name)))])
        writeFileSync(inPlace(list), JSON.stringify({ ...Object.fromEntries(built), ...kept }))
        repeat()
      },
    },
  }

  /** What this build no longer makes; an unchanged file of an earlier one is nobody's own. */
  function removeOld(bundle: Rolldown.OutputBundle): void {
    for (const name of filesIn(folder)) {
      const isOld = /^assets\//.test(name) || (name in known && !isChanged(name))
      if (isOld && !(name.replace(/\.br$/, '') in bundle)) rmSync(inPlace(name))
    }
  }

  /** What the page reads in one file at its start says what the people's own files say. */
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

const isPage = (name: string) => /(^|\/)index\.html$/.test(name)

/** Anew by every build. */
const isMade = (name: string) => /^(assets|nls)\//.test(name) || name === manifests || isPage(name)

function filesIn(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)).replaceAll('\\', '/'))
}

function digestOf(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('base64')
}
