import { describeError, needsToken } from '../../io/ServiceError'
import request from '../../request'
import { withoutQuery } from '../../urlUtils'
import { decodeXml, parseXmlRoot } from '../xml'
import Archive from './archive'
import parseKML, { emptyDocument, type KMLDocument, type KMLLink } from './document'
import finishIcons from './finishIcons'
import Styles from './styles'

/** How many links in a row are followed. Documents may link to each other endlessly. */
const maxDepth = 4

export interface KMLFiles {
  document: KMLDocument
  /** The files that were read, by URL. */
  sources: ReadonlyMap<string, ArrayBuffer>
  /** A link that doesn't work, and why. */
  brokenLink: { href: string; error: Error } | null
  /** Releases the files from archives. */
  release(): void
}

/**
 * Reads a KML or KMZ file and everything that its visible links lead to. If a link doesn't work, its content from
 * `previousSources` is kept.
 */
export default async function readKML(
  url: string,
  signal?: AbortSignal,
  previousSources?: KMLFiles['sources'],
): Promise<KMLFiles> {
  const sources = new Map<string, ArrayBuffer>()
  let brokenLink: KMLFiles['brokenLink'] = null
  const archives: Archive[] = []
  const document = emptyDocument()

  const fetchBytes = (fileUrl: string) =>
    request<ArrayBuffer>({ url: fileUrl, handleAs: 'arraybuffer', ...(signal && { signal }) })

  /** `ancestors` lists the documents that led here. Links back to them aren't followed. */
  const read = async (
    fileUrl: string,
    folderId: number,
    ancestors: string[],
    oldContent?: ArrayBuffer,
  ): Promise<void> => {
    const buffer = oldContent ?? (await fetchBytes(fileUrl))
    const archive = archives.find((other) => other.contains(fileUrl))
    const base = archive?.base ?? new URL(fileUrl, window.document.baseURI)
    if (Archive.isArchive(buffer)) {
      const inner = new Archive(buffer, base)
      archives.push(inner)
      await inner.open()
      await read(inner.mainDocumentUrl, folderId, ancestors)
      sources.set(fileUrl, buffer)
      return
    }
    const text = decodeXml(buffer)
    const resolve = (href: string) => archive?.getUrl(href, fileUrl) ?? resolveUrl(href, base)
    const styles = archive && (await readOtherStyles(text, archive, fileUrl))
    const linkCount = document.links.length
    parseKML(text, resolve, document, folderId, styles)
    if (!archive) sources.set(fileUrl, buffer)
    const path = [...ancestors, fileUrl]
    const links = document.links
      .slice(linkCount)
      .filter(({ visible, href }) => visible && path.length <= maxDepth && !path.includes(href))
    await Promise.all(links.map((link) => followLink(link, path)))
  }
  const followLink = async (link: KMLLink, ancestors: string[]) => {
    // The link becomes a folder with the content of its document.
    const { id, name, visible, folder: parent } = link
    document.folders.push({ id, name, visible, parent, description: '' })
    try {
      await read(link.href, id, ancestors)
    } catch (reason) {
      if (signal?.aborted) return
      const error = reason as Error
      console.error(`The link "${name}" of ${withoutQuery(url)} doesn't work.`, error)
      const linkError = new Error(`${name || withoutQuery(link.href)}: ${describeError(error)}`)
      brokenLink ??= { href: link.href, error: needsToken(error) ? error : linkError }
      const oldContent = previousSources?.get(link.href)
      if (oldContent) await read(link.href, id, ancestors, oldContent)
    }
  }

  /** The styles of other documents in the archive, by the names that `text` uses for them. */
  const readOtherStyles = async (
    text: string,
    archive: Archive,
    documentUrl: string,
  ): Promise<Map<string, Styles>> => {
    const styles = new Map<string, Styles>()
    for (const [, url] of text.matchAll(/<styleUrl>([^#<]+)#/g)) {
      const name = url!.trim()
      const styleUrl = archive.getUrl(name, documentUrl)
      if (!styleUrl || styleUrl === documentUrl || styles.has(name)) continue
      const root = parseXmlRoot(decodeXml(await fetchBytes(styleUrl)))
      const resolve = (href: string) => archive.getUrl(href, styleUrl) ?? resolveUrl(href, archive.base)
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
  return { document, sources, brokenLink, release }
}

function resolveUrl(href: string, base: URL): string {
  try {
    const { protocol, href: absoluteUrl } = new URL(href, base)
    return /^(https?|data|blob):$/.test(protocol) ? absoluteUrl : ''
  } catch {
    return ''
  }
}
