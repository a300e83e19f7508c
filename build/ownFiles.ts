import { createHash } from 'node:crypto'
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { isAbsolute, join, relative } from 'node:path'
import type { Plugin, Rolldown } from 'vite'
import { licences } from './licences.ts'
import { firstTextsOf } from './translations.ts'
import { listsOf } from './widgetManifests.ts'

/** What was built, beside it: new packages or another place for the application don't part the two. */
const list = '.built-files.json'
/** Where earlier versions have left it, seen from what was built. */
const formerList = '../node_modules/.cache/built-files.json'

/**
 * Leaves in the built application what people have put or changed there by hand: widgets, configurations, texts. A list
 * of what was built tells it from the rest. Pages and scripts belong to the sources that they were made of.
 */
export default function ownFiles(): Plugin {
  let folder = ''
  let isPassing = false
  /**
   * What each file that was built looks like; until a build has ended, also what it looked like before, and for good
   * where people have changed it since. Empty for what only pages need that an earlier version has opened.
   */
  let known: Record<string, string> = {}
  let kept: Record<string, string> = {}
  const inPlace = (name: string) => join(folder, name)
  /** What no build has made is somebody's own, too; without a list nobody can tell. */
  const isOwn = (name: string) =>
    existsSync(inPlace(list)) &&
    existsSync(inPlace(name)) &&
    !known[name]?.includes(digestOf(readFileSync(inPlace(name))))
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
        if (!existsSync(inPlace(list)) && existsSync(inPlace(formerList)))
          note(JSON.parse(readFileSync(inPlace(formerList), 'utf8')).files)
        known = existsSync(inPlace(list)) ? JSON.parse(readFileSync(inPlace(list), 'utf8')) : {}
        kept = {}
        const notedAt = existsSync(inPlace(list)) ? statSync(inPlace(list)).mtimeMs : 0
        const outdated: string[] = []
        for (const [name, file] of Object.entries(bundle)) {
          if (isMade(name) || file.type === 'chunk' || !isOwn(name)) continue
          const before = known[name] ?? ''
          const digest = digestOf(file.source)
          // Whoever changed it again since the last build knows the newest.
          const start = statSync(inPlace(name)).mtimeMs >= notedAt ? before.length - digest.length : 0
          const seen = before.substring(start, start + digest.length) || digest
          kept[name] = seen === digest ? digest : seen + digest
          if (seen !== digest) outdated.push(name)
          delete bundle[name]
        }
        if (outdated.length)
          console.log(
            `Newer versions are available of these files, but yours were kept because you changed them: ${outdated.join(', ')}. To get the new versions, delete yours in ${relative(process.cwd(), folder)} and start again.`,
          )
        for (const name of Object.keys(bundle).filter((name) => isPage(name) && isOwn(name))) {
          copyFileSync(inPlace(name), inPlace(`${name}.before`))
          console.log(`${name} has been updated. Your changed version was saved as ${name}.before`)
        }
        const both = Object.entries(bundle).map(([name, file]) => [
          name,
          (known[name] ?? '') + digestOf(file.type === 'chunk' ? file.code : file.source),
        ])
        note({ ...known, ...Object.fromEntries(both) })
      },
    },
    writeBundle: {
      order: 'post',
      sequential: true,
      handler(_, bundle) {
        if (isPassing) return
        const former = removeOld(bundle)
        const built = Object.keys(bundle).map((name) => [name, digestOf(readFileSync(inPlace(name)))])
        note({ ...Object.fromEntries([...built, ...former.map((name) => [name, ''])]), ...kept })
        repeat()
        if (existsSync(inPlace(formerList))) tellFormer([list, ...Object.keys(bundle), ...former])
      },
    },
  }

  /** An earlier version that somebody goes back to would keep all of this one's files as people's own. */
  function tellFormer(built: string[]): void {
    const files = Object.fromEntries(built.map((name) => [name, digestOf(readFileSync(inPlace(name)))]))
    writeFileSync(inPlace(formerList), JSON.stringify({ folder, files }))
  }

  /** Whole at any time, so that a build that was broken off leaves the next one something to go by. */
  function note(files: Record<string, string>): void {
    mkdirSync(folder, { recursive: true })
    writeFileSync(`${inPlace(list)}.new`, JSON.stringify(files), { flush: true })
    renameSync(`${inPlace(list)}.new`, inPlace(list))
  }

  /**
   * What this build no longer makes; an unchanged file of an earlier one is nobody's own. Pages that are open go on
   * with the scripts of their version, which stay until the next one: their names are given back.
   */
  function removeOld(bundle: Rolldown.OutputBundle): string[] {
    const former = new Set<string>()
    const old = filesIn(folder)
      .map((name) => ({ name, built: name.replace(/^(assets\/.*)\.br$/, '$1') }))
      .filter(({ built }) => built in known && !(built in bundle))
    const isNewer = old.some(({ built }) => isAsset(built) && known[built])
    for (const { name, built } of old) {
      if (isAsset(built) && (known[built] || !isNewer)) former.add(built)
      else if (isAsset(built) || !isOwn(name)) rmSync(inPlace(name))
    }
    return [...former]
  }

  /** What the page reads in one file at its start says what the people's own files say. */
  function repeat(): void {
    const place = `${folder}/`
    try {
      const repeated = { ...firstTextsOf(place), ...listsOf(place) }
      for (const [name, text] of Object.entries(repeated)) writeFileSync(place + name, text)
    } catch (error) {
      console.warn(`Your changes will take longer to load: ${(error as Error).message}`)
    }
  }
}

/** What pages load as they need it. */
const isAsset = (name: string) => name.startsWith('assets/') && !name.endsWith('.map')

const isPage = (name: string) => /(^|\/)index\.html$/.test(name)

/** Anew by every build. */
const isMade = (name: string) =>
  /^(assets|nls|builder)\/|^widgets\/widgets-manifest\.json$/.test(name) || isPage(name) || name === licences

function filesIn(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)).replaceAll('\\', '/'))
}

function digestOf(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('base64')
}
