import Extent from '../geometry/Extent'
import type { ExtentJSON } from '../geometry/Geometry'
import { withParameters } from '../io/parameters'
import request from '../request'
import SpatialReference, { type SpatialReferenceJSON } from '../SpatialReference'
import { addressBelow, withoutQuery } from '../urlUtils'
import DynamicMapServiceLayer from './DynamicMapServiceLayer'
import type { LayerOptions } from './layer'
import TimeInfo, { type TimeInfoJSON } from './TimeInfo'

/** An image service's description of itself. */
export interface ImageServiceJSON {
  currentVersion?: number
  name?: string
  description?: string
  serviceDescription?: string
  copyrightText?: string
  capabilities?: string
  serviceDataType?: string
  pixelType?: string
  bandCount?: number
  extent: ExtentJSON
  spatialReference?: SpatialReferenceJSON
  timeInfo?: TimeInfoJSON | null
  minScale?: number
  maxScale?: number
}

export interface ImageServiceOptions extends LayerOptions {
  resourceInfo?: ImageServiceJSON | string | null
  format?: string
  bandIds?: number[]
}

/** An image service, which draws the view as one picture. */
export default class OrluneImageServiceLayer extends DynamicMapServiceLayer {
  readonly declaredClass: string = 'corvane.layers.OrluneImageServiceLayer'
  declare url: string
  version = 0
  description = ''
  capabilities = ''
  serviceDataType = ''
  pixelType = ''
  bandCount = 0
  format: string
  bandIds: number[] | null
  /** What goes with every request for a picture. */
  _params: Record<string, string>

  constructor(url: string, options: ImageServiceOptions = {}) {
    super(url, options)
    this.format = options.format ?? 'jpgpng'
    this.bandIds = options.bandIds ?? null
    this._params = {
      format: this.format,
      ...(this.bandIds && { bandIds: this.bandIds.join() }),
    }
    void this.load(readOrTake(url, options.resourceInfo), (json) => this.#take(json))
  }

  #take(json: ImageServiceJSON): void {
    if (!json?.extent) throw new Error(`There is no image service at ${withoutQuery(this.url)}.`)
    this.version = json.currentVersion ?? 9.3
    this.name ||= json.name
    this.description = json.description || json.serviceDescription || ''
    this.copyright ||= json.copyrightText ?? ''
    this.capabilities = json.capabilities ?? ''
    this.serviceDataType = json.serviceDataType ?? ''
    this.pixelType = json.pixelType ?? ''
    this.bandCount = json.bandCount ?? 1
    this.initialExtent = this.fullExtent = new Extent(json.extent)
    this.spatialReference = SpatialReference.from(
      json.extent.spatialReference ?? json.spatialReference ?? 4326,
    )
    this.timeInfo = json.timeInfo ? new TimeInfo(json.timeInfo) : null
    // A range that the layer was made with holds.
    if (this.minScale || this.maxScale) return
    this.minScale = json.minScale ?? 0
    this.maxScale = json.maxScale ?? 0
  }

  getImageUrl(
    { xmin, ymin, xmax, ymax, spatialReference }: Extent,
    width: number,
    height: number,
    callback: (address: string | null) => void,
  ): void {
    const reference = String(spatialReference.wkid ?? JSON.stringify(spatialReference.toJson()))
    const content = {
      ...this._params,
      bbox: [xmin, ymin, xmax, ymax].join(),
      bboxSR: reference,
      imageSR: reference,
      size: `${width},${height}`,
      f: 'image',
    }
    callback(withParameters(addressBelow(this.url, 'exportImage'), content))
  }
}

function readOrTake(
  url: string,
  given: ImageServiceJSON | string | null | undefined,
): ImageServiceJSON | Promise<ImageServiceJSON> {
  if (given) return typeof given === 'string' ? (JSON.parse(given) as ImageServiceJSON) : given
  return request<ImageServiceJSON>({ url, content: { f: 'json' } })
}
