const mediaTypes: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  bmp: 'image/bmp',
  kml: 'text/xml',
}

/** The files of a KMZ archive: zipped KML documents, which may link to each other, and their images. */
export default class Archive {
  #entries = new Map<string, { start: number; size: number; isCompressed: boolean }>()
  #urls = new Map<string, string>()
  #bytes: Uint8Array<ArrayBuffer>

  /** Links to files that aren't in the archive are relative to `base`. */
  constructor(
    buffer: ArrayBuffer,
    readonly base: URL,
  ) {
    this.#bytes = new Uint8Array(buffer)
    const view = new DataView(buffer)
    const end = findEndRecord(view)
    let position = view.getUint32(end + 16, true)
    for (let remaining = view.getUint16(end + 10, true); remaining > 0; remaining--) {
      const [nameLength, extraLength] = [
        view.getUint16(position + 28, true),
        view.getUint16(position + 30, true),
      ]
      const name = this.#readName(view, position + 46, nameLength, extraLength)
      const headerStart = view.getUint32(position + 42, true)
      this.#entries.set(name.replaceAll('\\', '/'), {
        // The file's own header repeats the name, and has extra fields of another length.
        start:
          headerStart + 30 + view.getUint16(headerStart + 26, true) + view.getUint16(headerStart + 28, true),
        size: view.getUint32(position + 20, true),
        isCompressed: view.getUint16(position + 10, true) === 8,
      })
      position += 46 + nameLength + extraLength + view.getUint16(position + 32, true)
    }
  }

  /** Old programs write names in a local encoding, and repeat them in Unicode in an extra field. */
  #readName(view: DataView, start: number, length: number, extraLength: number): string {
    const decodeRange = (from: number, to: number) => new TextDecoder().decode(this.#bytes.subarray(from, to))
    const end = start + length
    for (let position = end; position + 4 <= end + extraLength; ) {
      const next = position + 4 + view.getUint16(position + 2, true)
      if (view.getUint16(position, true) === 0x7075) return decodeRange(position + 9, next)
      position = next
    }
    return decodeRange(start, end)
  }

  static isArchive(buffer: ArrayBuffer): boolean {
    return buffer.byteLength > 22 && new DataView(buffer).getUint32(0, true) === 0x04034b50
  }

  /** Creates URLs for all documents and images in the archive, which are valid until `release`. */
  async open(): Promise<void> {
    for (const name of this.#entries.keys()) {
      const type = mediaTypes[/\.(\w+)$/.exec(name)?.[1]?.toLowerCase() ?? '']
      if (type) this.#urls.set(name, URL.createObjectURL(new Blob([await this.#read(name)], { type })))
    }
  }

  /** The URL of the main document: "doc.kml", or the first KML file. */
  get mainDocumentUrl(): string {
    const names = [...this.#urls.keys()]
    const name = names.find((entry) => entry === 'doc.kml') ?? names.find((entry) => /\.kml$/i.test(entry))
    if (!name) throw new Error('The archive has no KML document.')
    return this.#urls.get(name)!
  }

  /** The URL of a file that a document in the archive links to, relative to its own folder or to the top one. */
  getUrl(href: string, documentUrl: string): string | undefined {
    const documentName = [...this.#urls].find(([, url]) => url === documentUrl)?.[0] ?? ''
    for (const basePath of [documentName, '']) {
      const found = this.#urls.get(resolvePath(basePath, href))
      if (found) return found
    }
    return
  }

  contains(url: string): boolean {
    return [...this.#urls.values()].includes(url)
  }

  release(): void {
    for (const url of this.#urls.values()) URL.revokeObjectURL(url)
    this.#urls.clear()
  }

  async #read(name: string): Promise<Blob> {
    const { start, size, isCompressed } = this.#entries.get(name)!
    const blob = new Blob([this.#bytes.subarray(start, start + size)])
    if (!isCompressed) return blob
    return new Response(blob.stream().pipeThrough(new DecompressionStream('deflate-raw'))).blob()
  }
}

/** The path in the archive; empty for a link to somewhere else. */
function resolvePath(basePath: string, href: string): string {
  try {
    const { protocol, pathname } = new URL(href, `file:///${encodeURI(basePath)}`)
    return protocol === 'file:' ? decodeURIComponent(pathname).slice(1) : ''
  } catch {
    return ''
  }
}

/** Finds the record that locates the table of contents. It is near the end, but a comment may follow it. */
function findEndRecord(view: DataView): number {
  for (let position = view.byteLength - 22; position >= Math.max(0, view.byteLength - 65557); position--)
    if (view.getUint32(position, true) === 0x06054b50) return position
  throw new Error('The archive is damaged.')
}
