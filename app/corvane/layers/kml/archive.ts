/** The files of a KMZ archive: a zip of one KML document and the pictures that it shows. */
export default class Archive {
  #entries = new Map<string, { start: number; size: number; isPacked: boolean }>()
  #addresses = new Map<string, string>()
  #bytes: Uint8Array<ArrayBuffer>

  constructor(buffer: ArrayBuffer) {
    this.#bytes = new Uint8Array(buffer)
    const view = new DataView(buffer)
    const end = endRecord(view)
    let at = view.getUint32(end + 16, true)
    for (let left = view.getUint16(end + 10, true); left > 0; left--) {
      const nameLength = view.getUint16(at + 28, true)
      const name = new TextDecoder().decode(this.#bytes.subarray(at + 46, at + 46 + nameLength))
      const header = view.getUint32(at + 42, true)
      this.#entries.set(name, {
        // The file's own header repeats the name, and adds fields of another length.
        start: header + 30 + view.getUint16(header + 26, true) + view.getUint16(header + 28, true),
        size: view.getUint32(at + 20, true),
        isPacked: view.getUint16(at + 10, true) === 8,
      })
      at += 46 + nameLength + view.getUint16(at + 30, true) + view.getUint16(at + 32, true)
    }
  }

  static isArchive(buffer: ArrayBuffer): boolean {
    return buffer.byteLength > 22 && new DataView(buffer).getUint32(0, true) === 0x04034b50
  }

  /** The document: "doc.kml", or the first of its kind. */
  async document(): Promise<string> {
    const names = [...this.#entries.keys()]
    const name = names.find((entry) => entry === 'doc.kml') ?? names.find((entry) => /\.kml$/i.test(entry))
    if (!name) throw new Error('The archive holds no KML document.')
    return (await this.#read(name)).text()
  }

  /** Makes addresses for all pictures in it, until `release`. */
  async openPictures(): Promise<void> {
    for (const name of this.#entries.keys()) {
      const kind = /\.(png|jpe?g|gif|webp|bmp)$/i.exec(name)?.[1]?.toLowerCase()
      if (!kind) continue
      const blob = new Blob([await this.#read(name)], { type: `image/${kind === 'jpg' ? 'jpeg' : kind}` })
      this.#addresses.set(name, URL.createObjectURL(blob))
    }
  }

  addressOf(name: string): string | undefined {
    return this.#addresses.get(decodeURI(name).replace(/^\.\//, ''))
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

/** The table of contents is found from the end, where a comment may follow it. */
function endRecord(view: DataView): number {
  for (let at = view.byteLength - 22; at >= Math.max(0, view.byteLength - 65557); at--)
    if (view.getUint32(at, true) === 0x06054b50) return at
  throw new Error('The archive is damaged.')
}
