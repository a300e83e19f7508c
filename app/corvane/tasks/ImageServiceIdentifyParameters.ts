import type Geometry from '../geometry/Geometry'
import { getJsonType } from '../geometry/jsonUtils'
import type Point from '../geometry/Point'
import type MosaicRule from '../layers/MosaicRule'
import type RasterFunction from '../layers/RasterFunction'
import type TimeExtent from '../TimeExtent'
import { encodeTime } from './encoding'

/** Parameters for reading the pixel values of an image service at a location. */
export default class ImageServiceIdentifyParameters {
  readonly declaredClass = 'corvane.tasks.ImageServiceIdentifyParameters'
  geometry: Geometry | null = null
  mosaicRule: MosaicRule | null = null
  /** The raster function that is applied to the pixel's value. */
  renderingRule: RasterFunction | null = null
  /** Each of them returns a separate value. */
  renderingRules: RasterFunction[] | null = null
  pixelSizeX: number | string | null = null
  pixelSizeY: number | string | null = null
  /** Used unless `pixelSizeX` and `pixelSizeY` are both set. */
  pixelSize: Point | null = null
  returnGeometry = false
  returnCatalogItems = true
  timeExtent: TimeExtent | null = null

  /** The request's parameters. `geometry` replaces the record's own. */
  toJson({ geometry = this.geometry }: { geometry?: Geometry | null } = {}): Record<string, unknown> {
    const { mosaicRule, renderingRule, renderingRules, pixelSizeX, pixelSizeY, timeExtent } = this
    const pixelSize =
      pixelSizeX && pixelSizeY ? { x: Number(pixelSizeX), y: Number(pixelSizeY) } : this.pixelSize?.toJson()
    return {
      ...(geometry && { geometry, geometryType: getJsonType(geometry) }),
      returnGeometry: this.returnGeometry,
      returnCatalogItems: this.returnCatalogItems,
      mosaicRule: mosaicRule && JSON.stringify(mosaicRule.toJson()),
      renderingRule: renderingRule && JSON.stringify(renderingRule.toJson()),
      time: timeExtent && encodeTime(timeExtent),
      ...(pixelSize && { pixelSize: JSON.stringify(pixelSize) }),
      ...(renderingRules && { renderingRules: JSON.stringify(renderingRules.map((rule) => rule.toJson())) }),
    }
  }
}
