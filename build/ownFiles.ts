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

/** The list of built files. It is next to them, to survive when packages are reinstalled or the application moves. */
const list = '.built-files.json'
/** Where earlier versions stored the list, relative to the built application. */
const formerList = '../node_modules/.cache/built-files.json'

/**
 * Keeps what users have added or changed in the built application: widgets, configurations, and texts. The list of
 * built files shows which ones are theirs. Pages and scripts are always replaced, because they belong to their sources.
 */
export default function ownFiles(): Plugin {
  let folder = ''
  let isPassing = false
  /**
   * A digest of each built file. During a build, it is followed by the new version's, and if the user has changed the
   * file, both are kept. It is empty for files that only pages opened with an earlier version need.
   */
  let known: Record<string, string> = {}
  let kept: Record<string, string> = {}
  const inPlace = (name: string) => join(folder, name)
  /** Whether a user has added or changed a file. Without a list of built files, this is unknown. */
  const isOwn = (name: string) =>
    existsSync(inPlace(list)) &&
    existsSync(inPlace(name)) &&
    !known[name]?.includes(digestOf(readFileSync(inPlace(name))))
  return {
    name: 'user-files',
    apply: 'build',
    // Tests and benchmarks build into their own folders, which can be emptied.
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
          // If the user has changed the file since the last build, only a version newer than that build's is reported.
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

  /**
   * Also updates the list where earlier versions look for it. If users go back to one of them, it would otherwise treat
   * all files as theirs.
   */
  function tellFormer(built: string[]): void {
    const files = Object.fromEntries(built.map((name) => [name, digestOf(readFileSync(inPlace(name)))]))
    writeFileSync(inPlace(formerList), JSON.stringify({ folder, files }))
  }

  /** Replaces the list in one step, so that the next build can use it even if this one is interrupted. */
  function note(files: Record<string, string>): void {
    mkdirSync(folder, { recursive: true })
    writeFileSync(`${inPlace(list)}.new`, JSON.stringify(files), { flush: true })
    renameSync(`${inPlace(list)}.new`, inPlace(list))
  }

  /**
   * Deletes the files that this build no longer creates, unless users have changed them. Open pages still need the
   * scripts of their version, so these stay until the next one. Returns their names.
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

  /** Updates the combined files that the page reads when it starts, so that they contain the user's changes. */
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

/** Files that open pages can still request. */
const isAsset = (name: string) => name.startsWith('assets/') && !name.endsWith('.map')

const isPage = (name: string) => /(^|\/)index\.html$/.test(name)

/** Files that each build replaces. */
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
