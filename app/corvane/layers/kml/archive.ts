const kinds: Record<string, string> = {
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
  #entries = new Map<string, { start: number; size: number; isPacked: boolean }>()
  #addresses = new Map<string, string>()
  #bytes: Uint8Array<ArrayBuffer>

  /** Links to files that aren't in the archive are relative to `base`. */
  constructor(
    buffer: ArrayBuffer,
    readonly base: URL,
  ) {
    this.#bytes = new Uint8Array(buffer)
    const view = new DataView(buffer)
    const end = endRecord(view)
    let at = view.getUint32(end + 16, true)
    for (let left = view.getUint16(end + 10, true); left > 0; left--) {
      const [nameLength, extraLength] = [view.getUint16(at + 28, true), view.getUint16(at + 30, true)]
      const name = this.#nameAt(view, at + 46, nameLength, extraLength)
      const header = view.getUint32(at + 42, true)
      this.#entries.set(name.replaceAll('\\', '/'), {
        // The file's own header repeats the name, and has extra fields of another length.
        start: header + 30 + view.getUint16(header + 26, true) + view.getUint16(header + 28, true),
        size: view.getUint32(at + 20, true),
        isPacked: view.getUint16(at + 10, true) === 8,
      })
      at += 46 + nameLength + extraLength + view.getUint16(at + 32, true)
    }
  }

  /** Old programs write names in a local encoding, and repeat them in Unicode in an extra field. */
  #nameAt(view: DataView, start: number, length: number, extraLength: number): string {
    const text = (from: number, to: number) => new TextDecoder().decode(this.#bytes.subarray(from, to))
    const end = start + length
    for (let at = end; at + 4 <= end + extraLength; ) {
      const next = at + 4 + view.getUint16(at + 2, true)
      if (view.getUint16(at, true) === 0x7075) return text(at + 9, next)
      at = next
    }
    return text(start, end)
  }

  static isArchive(buffer: ArrayBuffer): boolean {
    return buffer.byteLength > 22 && new DataView(buffer).getUint32(0, true) === 0x04034b50
  }

  /** Creates URLs for all documents and images in the archive, which are valid until `release`. */
  async open(): Promise<void> {
    for (const name of this.#entries.keys()) {
      const type = kinds[/\.(\w+)$/.exec(name)?.[1]?.toLowerCase() ?? '']
      if (type) this.#addresses.set(name, URL.createObjectURL(new Blob([await this.#read(name)], { type })))
    }
  }

  /** The URL of the main document: "doc.kml", or the first KML file. */
  get document(): string {
    const names = [...this.#addresses.keys()]
    const name = names.find((entry) => entry === 'doc.kml') ?? names.find((entry) => /\.kml$/i.test(entry))
    if (!name) throw new Error('The archive has no KML document.')
    return this.#addresses.get(name)!
  }

  /** The URL of a file that a document in the archive links to, relative to its own folder or to the top one. */
  addressOf(href: string, document: string): string | undefined {
    const own = [...this.#addresses].find(([, address]) => address === document)?.[0] ?? ''
    for (const from of [own, '']) {
      const found = this.#addresses.get(pathFrom(from, href))
      if (found) return found
    }
    return
  }

  holds(address: string): boolean {
    return [...this.#addresses.values()].includes(address)
  }

  release(): void {
    for (const address of this.#addresses.values()) URL.revokeObjectURL(address)
    this.#addresses.clear()
  }

  async #read(name: string): Promise<Blob> {
    const { start, size, isPacked } = this.#entries.get(name)!
    const blob = new Blob([this.#bytes.subarray(start, start + size)])
    if (!isPacked) return blob
    return new Response(blob.stream().pipeThrough(new DecompressionStream('deflate-raw'))).blob()
  }
}

/** The path in the archive; empty for a link to somewhere else. */
function pathFrom(document: string, href: string): string {
  try {
    const { protocol, pathname } = new URL(href, `file:///${encodeURI(document)}`)
    return protocol === 'file:' ? decodeURIComponent(pathname).slice(1) : ''
  } catch {
    return ''
  }
}

/** Finds the record that locates the table of contents. It is near the end, but a comment may follow it. */
function endRecord(view: DataView): number {
  for (let at = view.byteLength - 22; at >= Math.max(0, view.byteLength - 65557); at--)
    if (view.getUint32(at, true) === 0x06054b50) return at
  throw new Error('The archive is damaged.')
}
