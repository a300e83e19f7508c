import request from '../../request'
import { withoutQuery } from '../../urlUtils'
import Archive from './archive'
import colorIcons from './colorIcons'
import parseKML, { emptyDocument, type KMLDocument, type KMLLink } from './document'

/** Documents may link to documents that link back. */
const deepest = 4

export interface KMLFiles {
  document: KMLDocument
  /** Lets go of the pictures that came in archives. */
  release(): void
}

/** Reads a KML or KMZ file with all that its visible links lead to. A link that leads nowhere is named and left out. */
export default async function readKML(url: string, signal?: AbortSignal): Promise<KMLFiles> {
  const archives: Archive[] = []
  const document = emptyDocument()

  const read = async (address: string, folder: number, depth: number): Promise<void> => {
    const buffer = await request<ArrayBuffer>({
      url: address,
      handleAs: 'arraybuffer',
      ...(signal && { signal }),
    })
    const isArchive = Archive.isArchive(buffer)
    const archive = isArchive ? new Archive(buffer) : null
    const text = archive ? await archive.document() : new TextDecoder().decode(buffer)
    if (archive) {
      archives.push(archive)
      await archive.openPictures()
    }
    const base = new URL(address, window.document.baseURI)
    const known = document.links.length
    parseKML(text, (href) => archive?.addressOf(href) ?? resolved(href, base), document, folder)
    const links = document.links.slice(known).filter((link) => link.visible && depth < deepest)
    await Promise.all(links.map((link) => follow(link, depth + 1)))
  }
  const follow = async (link: KMLLink, depth: number) => {
    // The link is the folder of what it leads to.
    const { id, name, visible, folder: parent } = link
    document.folders.push({ id, name, visible, parent, description: '' })
    try {
      await read(link.href, id, depth)
    } catch (error) {
      if (!signal?.aborted) console.error(`The link "${name}" of ${withoutQuery(url)} leads nowhere.`, error)
    }
  }

  const release = () => archives.forEach((archive) => void archive.release())
  try {
    await read(url, -1, 0)
    await colorIcons(document.placemarks, signal)
  } catch (error) {
    release()
    throw error
  }
  return { document, release }
}

function resolved(href: string, base: URL): string {
  try {
    const { protocol, href: address } = new URL(href, base)
    return /^(https?|data|blob):$/.test(protocol) ? address : ''
  } catch {
    return ''
  }
}
