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
import { licensesFileName } from './licenses.ts'
import { createTextFiles } from './translations.ts'
import { createListFiles } from './widgetManifests.ts'

/** The list of built files. It is next to them, to survive when packages are reinstalled or the application moves. */
const listFile = '.built-files.json'
/** Where earlier versions stored the list, relative to the built application. */
const oldListFile = '../node_modules/.cache/built-files.json'

/**
 * Keeps what users have added or changed in the built application: widgets, configurations, and texts. The list of
 * built files shows which ones are theirs. Pages and scripts are always replaced, because they belong to their sources.
 */
export default function userFiles(): Plugin {
  let folder = ''
  let isTemporary = false
  /**
   * A digest of each built file. During a build, it is followed by the new version's, and if the user has changed the
   * file, both are kept. It is empty for files that only pages opened with an earlier version need.
   */
  let builtDigests: Record<string, string> = {}
  let keptDigests: Record<string, string> = {}
  const toPath = (name: string) => join(folder, name)
  /** Whether a user has added or changed a file. Without a list of built files, this is unknown. */
  const isUserFile = (name: string) =>
    existsSync(toPath(listFile)) &&
    existsSync(toPath(name)) &&
    !builtDigests[name]?.includes(digestOf(readFileSync(toPath(name))))
  return {
    name: 'user-files',
    apply: 'build',
    // Tests and benchmarks build into their own folders, which can be emptied.
    config: ({ build }) => ({ build: { emptyOutDir: isAbsolute(build!.outDir!) } }),
    configResolved({ root, build }) {
      folder = join(root, build.outDir)
      isTemporary = isAbsolute(build.outDir)
    },
    generateBundle: {
      order: 'post',
      handler(_, bundle) {
        if (isTemporary) return
        if (!existsSync(toPath(listFile)) && existsSync(toPath(oldListFile)))
          saveList(JSON.parse(readFileSync(toPath(oldListFile), 'utf8')).files)
        builtDigests = existsSync(toPath(listFile)) ? JSON.parse(readFileSync(toPath(listFile), 'utf8')) : {}
        keptDigests = {}
        const listedAt = existsSync(toPath(listFile)) ? statSync(toPath(listFile)).mtimeMs : 0
        const outdated: string[] = []
        for (const [name, file] of Object.entries(bundle)) {
          if (isGenerated(name) || file.type === 'chunk' || !isUserFile(name)) continue
          const previousDigests = builtDigests[name] ?? ''
          const digest = digestOf(file.source)
          // If the user has changed the file since the last build, only a version newer than that build's is reported.
          const start =
            statSync(toPath(name)).mtimeMs >= listedAt ? previousDigests.length - digest.length : 0
          const reportedDigest = previousDigests.substring(start, start + digest.length) || digest
          keptDigests[name] = reportedDigest === digest ? digest : reportedDigest + digest
          if (reportedDigest !== digest) outdated.push(name)
          delete bundle[name]
        }
        if (outdated.length)
          console.log(
            `Newer versions are available of these files, but yours were kept because you changed them: ${outdated.join(', ')}. To get the new versions, delete yours in ${relative(process.cwd(), folder)} and start again.`,
          )
        for (const name of Object.keys(bundle).filter((name) => isPage(name) && isUserFile(name))) {
          copyFileSync(toPath(name), toPath(`${name}.before`))
          console.log(`${name} has been updated. Your changed version was saved as ${name}.before`)
        }
        const allDigests = Object.entries(bundle).map(([name, file]) => [
          name,
          (builtDigests[name] ?? '') + digestOf(file.type === 'chunk' ? file.code : file.source),
        ])
        saveList({ ...builtDigests, ...Object.fromEntries(allDigests) })
      },
    },
    writeBundle: {
      order: 'post',
      sequential: true,
      handler(_, bundle) {
        if (isTemporary) return
        const retained = removeOutdated(bundle)
        const built = Object.keys(bundle).map((name) => [name, digestOf(readFileSync(toPath(name)))])
        saveList({ ...Object.fromEntries([...built, ...retained.map((name) => [name, ''])]), ...keptDigests })
        updateCombinedFiles()
        if (existsSync(toPath(oldListFile))) updateOldList([listFile, ...Object.keys(bundle), ...retained])
      },
    },
  }

  /**
   * Also updates the list where earlier versions look for it. If users go back to one of them, it would otherwise treat
   * all files as theirs.
   */
  function updateOldList(builtNames: string[]): void {
    const files = Object.fromEntries(builtNames.map((name) => [name, digestOf(readFileSync(toPath(name)))]))
    writeFileSync(toPath(oldListFile), JSON.stringify({ folder, files }))
  }

  /** Replaces the list in one step, so that the next build can use it even if this one is interrupted. */
  function saveList(files: Record<string, string>): void {
    mkdirSync(folder, { recursive: true })
    writeFileSync(`${toPath(listFile)}.new`, JSON.stringify(files), { flush: true })
    renameSync(`${toPath(listFile)}.new`, toPath(listFile))
  }

  /**
   * Deletes the files that this build no longer creates, unless users have changed them. Open pages still need the
   * scripts of their version, so these stay until the next one. Returns their names.
   */
  function removeOutdated(bundle: Rolldown.OutputBundle): string[] {
    const retained = new Set<string>()
    const old = filesIn(folder)
      .map((name) => ({ name, builtName: name.replace(/^(assets\/.*)\.br$/, '$1') }))
      .filter(({ builtName }) => builtName in builtDigests && !(builtName in bundle))
    const isNewVersion = old.some(({ builtName }) => isAsset(builtName) && builtDigests[builtName])
    for (const { name, builtName } of old) {
      if (isAsset(builtName) && (builtDigests[builtName] || !isNewVersion)) retained.add(builtName)
      else if (isAsset(builtName) || !isUserFile(name)) rmSync(toPath(name))
    }
    return [...retained]
  }

  /** Updates the combined files that the page reads when it starts, so that they contain the user's changes. */
  function updateCombinedFiles(): void {
    const app = `${folder}/`
    try {
      const files = { ...createTextFiles(app), ...createListFiles(app) }
      for (const [name, text] of Object.entries(files)) writeFileSync(app + name, text)
    } catch (error) {
      console.warn(`Your changes will take longer to load: ${(error as Error).message}`)
    }
  }
}

/** Files that open pages can still request. */
const isAsset = (name: string) => name.startsWith('assets/') && !name.endsWith('.map')

const isPage = (name: string) => /(^|\/)index\.html$/.test(name)

/** Files that each build replaces. */
const isGenerated = (name: string) =>
  /^(assets|nls|builder)\/|^widgets\/widgets-manifest\.json$/.test(name) ||
  isPage(name) ||
  name === licensesFileName

function filesIn(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)).replaceAll('\\', '/'))
}

function digestOf(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('base64')
}
