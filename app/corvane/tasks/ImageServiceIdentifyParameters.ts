import type Geometry from '../geometry/Geometry'
import { getJsonType } from '../geometry/jsonUtils'
import type Point from '../geometry/Point'
import type MosaicRule from '../layers/MosaicRule'
import type RasterFunction from '../layers/RasterFunction'
import type TimeExtent from '../TimeExtent'
import { encodeTime } from './encoding'

/** What is asked of an image service about a place. */
export default class ImageServiceIdentifyParameters {
  readonly declaredClass = 'corvane.tasks.ImageServiceIdentifyParameters'
  geometry: Geometry | null = null
  mosaicRule: MosaicRule | null = null
  /** What the pixel's value is worked up by. */
  renderingRule: RasterFunction | null = null
  /** Each gives a value of its own. */
  renderingRules: RasterFunction[] | null = null
  pixelSizeX: number | string | null = null
  pixelSizeY: number | string | null = null
  /** Counts where the two numbers aren't both set. */
  pixelSize: Point | null = null
  returnGeometry = false
  returnCatalogItems = true
  timeExtent: TimeExtent | null = null

  /** The request's parameters, with `geometry` in the place of the record's own. */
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
