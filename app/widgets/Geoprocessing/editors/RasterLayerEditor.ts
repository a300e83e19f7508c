import RasterData from 'corvane/tasks/RasterData'
import make from 'toolkit/make'
import ValidationTextBox from 'toolkit/ValidationTextBox'
import type { EditorArguments } from '../BaseEditor'
import UploadEditor, { type RemoteFile } from './UploadEditor'

/** The host is followed by at least one more part, after a dot or slash. Two dots in a row aren't allowed. */
const urlPattern = /^(https?|ftps?):\/\/([^\s.]+(\.[^\s.]+)+|[^\s.][^\s./]*\/[^\s.]+)$/

/** Edits a parameter that is a raster. */
export default class RasterLayerEditor extends UploadEditor {
  override editorName = 'RasterLayerEditor'
  #format = this.own(new ValidationTextBox())
  protected urlBox = this.own(
    new ValidationTextBox({ trim: true, validator: (text) => urlPattern.test(text) }),
  )

  constructor(args: EditorArguments) {
    super(args, 'kesto-gp-editor-wrapper')
    const { rasterFormat, url } = this.nls
    this.urlBox.invalidMessage = kestoNls.urlInput.invalidUrl
    for (const [text, box] of [
      [rasterFormat, this.#format],
      [url, this.urlBox],
    ] as const) {
      const field = make('label')
      field.append(text, box.domNode)
      this.urlNode.append(field)
    }
    const value = this.parseDefaultValue()
    this.#format.inputNode.value = value.format ?? ''
    this.showDefaultValue(value)
  }

  /** Reads "url:…,format:…". */
  protected parseStoredUrl(text: string): Partial<RemoteFile> {
    if (!/^(url|format):/.test(text)) return {}
    const parts = text.split(',').flatMap((part) => {
      const [, name, value] = /^(url|format):(.*)$/s.exec(part) ?? []
      return name ? [[name, value]] : []
    })
    return Object.fromEntries(parts)
  }

  /** A comma ends the URL in the stored text, so commas in the URL itself are encoded. */
  override getValue(): string {
    if (this.mode === 'item') return 'itemID:'
    return `url:${this.url.replaceAll(',', '%2C')},format:${this.#format.value}`
  }

  override async getGPValue(): Promise<RasterData | null> {
    const raster =
      this.mode === 'item' ? { itemID: await this.itemID() } : { url: this.url, format: this.#format.value }
    return raster.itemID || raster.url ? new RasterData(raster) : null
  }
}
