import { defaultSizes } from 'rules/drawing/symbols'
import { imageUrlFromJson, imageUrlToJson } from './imageUrls'
import type { SymbolJSON } from './MapSymbol'
import MarkerSymbol from './MarkerSymbol'
import { toPixels, toPoints } from './units'

export default class PictureMarkerSymbol extends MarkerSymbol {
  readonly declaredClass = 'corvane.symbol.PictureMarkerSymbol'
  readonly type = 'picturemarkersymbol'
  url: string
  /** Pixels. */
  width: number
  height: number

  /** Takes the services' JSON, or a URL and a size in pixels. */
  constructor(urlOrJson: string | SymbolJSON, width = 12, height = 12) {
    super()
    if (typeof urlOrJson === 'string') {
      this.url = urlOrJson
      this.width = width
      this.height = height
    } else {
      this.url = imageUrlFromJson(urlOrJson)
      this.width = toPixels(Number(urlOrJson.width ?? defaultSizes.picture))
      this.height = toPixels(Number(urlOrJson.height ?? urlOrJson.width ?? defaultSizes.picture))
      this.readPlacement(urlOrJson)
    }
  }

  setWidth(width: number): this {
    this.width = width
    return this
  }

  setHeight(height: number): this {
    this.height = height
    return this
  }

  toJson(): SymbolJSON {
    return {
      type: 'corvanePMS',
      ...imageUrlToJson(this.url),
      width: toPoints(this.width),
      height: toPoints(this.height),
      ...this.placementToJson(),
    }
  }
}
