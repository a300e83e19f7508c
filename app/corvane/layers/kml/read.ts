import { needsToken, reasonOf } from '../../io/ServiceError'
import request from '../../request'
import { withoutQuery } from '../../urlUtils'
import { decodeXml, rootOf } from '../xml'
import Archive from './archive'
import parseKML, { emptyDocument, type KMLDocument, type KMLLink } from './document'
import finishIcons from './finishIcons'
import Styles from './styles'

/** Documents may link to documents without end. */
const deepest = 4

export interface KMLFiles {
  document: KMLDocument
  /** What was read, by address. */
  sources: ReadonlyMap<string, ArrayBuffer>
  /** A link that can't be followed, and why. */
  missing: { href: string; error: Error } | null
  /** Lets go of the files that came in archives. */
  release(): void
}

/**
 * Reads a KML or KMZ file with all that its visible links lead to. Where one leads nowhere, what it led to at the last
 * reading stays.
 */
export default async function readKML(
  url: string,
  signal?: AbortSignal,
  last?: KMLFiles['sources'],
): Promise<KMLFiles> {
  const sources = new Map<string, ArrayBuffer>()
  let missing: KMLFiles['missing'] = null
  const archives: Archive[] = []
  const document = emptyDocument()

  const fetchBytes = (address: string) =>
    request<ArrayBuffer>({ url: address, handleAs: 'arraybuffer', ...(signal && { signal }) })

  /** `trail` are the documents that led here, which may be led to again. */
  const read = async (
    address: string,
    folder: number,
    trail: string[],
    former?: ArrayBuffer,
  ): Promise<void> => {
    const buffer = former ?? (await fetchBytes(address))
    const archive = archives.find((other) => other.holds(address))
    const base = archive?.base ?? new URL(address, window.document.baseURI)
    if (Archive.isArchive(buffer)) {
      const inner = new Archive(buffer, base)
      archives.push(inner)
      await inner.open()
      await read(inner.document, folder, trail)
      sources.set(address, buffer)
      return
    }
    const text = decodeXml(buffer)
    const resolve = (href: string) => archive?.addressOf(href, address) ?? resolved(href, base)
    const styles = archive && (await stylesBeside(text, archive, address))
    const known = document.links.length
    parseKML(text, resolve, document, folder, styles)
    if (!archive) sources.set(address, buffer)
    const path = [...trail, address]
    const links = document.links
      .slice(known)
      .filter(({ visible, href }) => visible && path.length <= deepest && !path.includes(href))
    await Promise.all(links.map((link) => follow(link, path)))
  }
  const follow = async (link: KMLLink, trail: string[]) => {
    // The link is the folder of what it leads to.
    const { id, name, visible, folder: parent } = link
    document.folders.push({ id, name, visible, parent, description: '' })
    try {
      await read(link.href, id, trail)
    } catch (reason) {
      if (signal?.aborted) return
      const error = reason as Error
      console.error(`The link "${name}" of ${withoutQuery(url)} doesn't work.`, error)
      const told = new Error(`${name || withoutQuery(link.href)}: ${reasonOf(error)}`)
      missing ??= { href: link.href, error: needsToken(error) ? error : told }
      const former = last?.get(link.href)
      if (former) await read(link.href, id, trail, former)
    }
  }

  /** The documents of an archive may share their styles; each is known by the name that `text` has for it. */
  const stylesBeside = async (text: string, archive: Archive, from: string): Promise<Map<string, Styles>> => {
    const styles = new Map<string, Styles>()
    for (const [, url] of text.matchAll(/<styleUrl>([^#<]+)#/g)) {
      const name = url!.trim()
      const address = archive.addressOf(name, from)
      if (!address || address === from || styles.has(name)) continue
      const root = rootOf(decodeXml(await fetchBytes(address)))
      const resolve = (href: string) => archive.addressOf(href, address) ?? resolved(href, archive.base)
      if (root) styles.set(name, new Styles(root, resolve))
    }
    return styles
  }

  const release = () => archives.forEach((archive) => void archive.release())
  try {
    await read(url, -1, [])
    await finishIcons(document.placemarks, signal)
    // Where it was given up, links were left out.
    signal?.throwIfAborted()
  } catch (error) {
    release()
    throw error
  }
  return { document, sources, missing, release }
}

function resolved(href: string, base: URL): string {
  try {
    const { protocol, href: address } = new URL(href, base)
    return /^(https?|data|blob):$/.test(protocol) ? address : ''
  } catch {
    return ''
  }
}
