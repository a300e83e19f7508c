import Extent from '../geometry/Extent'
import type { ExtentJSON } from '../geometry/Geometry'

export interface MapImageJSON {
  href?: string
  imageData?: string
  contentType?: string
  extent?: ExtentJSON
  width?: number
  height?: number
  scale?: number
}

/** An image of an area, created by a service. */
export default class MapImage {
  readonly declaredClass = 'corvane.layers.MapImage'
  href: string
  extent: Extent | null
  width: number
  height: number
  scale: number

  constructor(json: MapImageJSON) {
    this.href =
      json.href ?? (json.imageData ? `data:${json.contentType ?? 'image/png'};base64,${json.imageData}` : '')
    this.extent = json.extent ? new Extent(json.extent) : null
    this.width = json.width ?? 0
    this.height = json.height ?? 0
    this.scale = json.scale ?? 0
  }
}
