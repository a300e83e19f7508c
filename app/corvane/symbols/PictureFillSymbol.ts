import { defaultSizes } from 'rules/drawing/symbols'
import { imageUrlFromJson, imageUrlToJson } from './imageUrls'
import MapSymbol, { type SymbolJSON } from './MapSymbol'
import SimpleLineSymbol from './SimpleLineSymbol'
import { toPixels, toPoints } from './units'

/** An area filled with a repeated image. */
export default class PictureFillSymbol extends MapSymbol {
  readonly declaredClass = 'corvane.symbol.PictureFillSymbol'
  readonly type = 'picturefillsymbol'
  url: string
  outline: SimpleLineSymbol | null
  /** The size of each repetition, in pixels. */
  width: number
  height: number
  xscale = 1
  yscale = 1
  /** The offset of the first repetition, to the right and upward. */
  xoffset = 0
  yoffset = 0

  constructor(
    urlOrJson: string | SymbolJSON,
    outline: SimpleLineSymbol | null = null,
    width = 12,
    height = 12,
  ) {
    super()
    if (typeof urlOrJson === 'string') {
      this.url = urlOrJson
      this.outline = outline
      this.width = width
      this.height = height
    } else {
      this.url = imageUrlFromJson(urlOrJson)
      this.outline = urlOrJson.outline ? new SimpleLineSymbol(urlOrJson.outline as SymbolJSON) : null
      this.width = toPixels(Number(urlOrJson.width ?? defaultSizes.picture))
      this.height = toPixels(Number(urlOrJson.height ?? urlOrJson.width ?? defaultSizes.picture))
      this.xscale = Number(urlOrJson.xscale ?? 1)
      this.yscale = Number(urlOrJson.yscale ?? 1)
      this.xoffset = toPixels(Number(urlOrJson.xoffset ?? 0))
      this.yoffset = toPixels(Number(urlOrJson.yoffset ?? 0))
    }
  }

  toJson(): SymbolJSON {
    const { xscale, yscale } = this
    return {
      type: 'corvanePFS',
      ...imageUrlToJson(this.url),
      width: toPoints(this.width),
      height: toPoints(this.height),
      xscale,
      yscale,
      xoffset: toPoints(this.xoffset),
      yoffset: toPoints(this.yoffset),
      ...(this.outline ? { outline: this.outline.toJson() } : {}),
    }
  }
}
