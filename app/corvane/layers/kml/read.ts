import { needsToken, reasonOf } from '../../io/ServiceError'
import request from '../../request'
import { withoutQuery } from '../../urlUtils'
import { decodeXml, rootOf } from '../xml'
import Archive from './archive'
import parseKML, { emptyDocument, type KMLDocument, type KMLLink } from './document'
import finishIcons from './finishIcons'
import Styles from './styles'

/** How many links in a row are followed. Documents may link to each other endlessly. */
const deepest = 4

export interface KMLFiles {
  document: KMLDocument
  /** The files that were read, by URL. */
  sources: ReadonlyMap<string, ArrayBuffer>
  /** A link that doesn't work, and why. */
  missing: { href: string; error: Error } | null
  /** Releases the files from archives. */
  release(): void
}

/**
 * Reads a KML or KMZ file and everything that its visible links lead to. If a link doesn't work, its content from the
 * `last` time is kept.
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

  /** `trail` lists the documents that led here. Links back to them aren't followed. */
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
    // The link becomes a folder with the content of its document.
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

  /** The styles of other documents in the archive, by the names that `text` uses for them. */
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
    // If reading was canceled, links are missing.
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
