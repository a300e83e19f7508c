import type Extent from '../geometry/Extent'
import { normalize } from '../geometry/normalizeUtils'
import type SpatialReference from '../SpatialReference'
import type TimeExtent from '../TimeExtent'
import { encodeReference, encodeTime } from '../tasks/encoding'
import withoutNulls from './imageService/withoutNulls'
import type MosaicRule from './MosaicRule'
import type RasterFunction from './RasterFunction'

type Properties = Partial<Omit<ImageServiceParameters, 'declaredClass' | 'toJson'>>

/** The parameters of an image that an image service creates. */
export default class ImageServiceParameters {
  static readonly INTERPOLATION_BILINEAR = 'RSP_BilinearInterpolation'
  static readonly INTERPOLATION_CUBICCONVOLUTION = 'RSP_CubicConvolution'
  static readonly INTERPOLATION_MAJORITY = 'RSP_Majority'
  static readonly INTERPOLATION_NEARESTNEIGHBOR = 'RSP_NearestNeighbor'
  static readonly NODATA_MATCH_ALL = 'corvaneNoDataMatchAll'
  static readonly NODATA_MATCH_ANY = 'corvaneNoDataMatchAny'

  readonly declaredClass = 'corvane.layers.ImageServiceParameters'
  extent: Extent | null = null
  /** Takes precedence over `extent`. */
  bbox?: Extent | null
  width: number | null = null
  height: number | null = null
  imageSpatialReference: SpatialReference | null = null
  format: string | null = null
  interpolation: string | null = null
  compressionQuality: number | null = null
  compressionTolerance: number | null = null
  bandIds: number[] | null = null
  timeExtent: TimeExtent | null = null
  mosaicRule: MosaicRule | null = null
  renderingRule: RasterFunction | null = null
  noData: number | string | null = null
  noDataInterpretation?: string | null
  adjustAspectRatio: boolean | null = null

  constructor(properties: Properties = {}) {
    Object.assign(this, properties)
  }

  /** The parameters for the service's `exportImage` operation, with the extent only on request. */
  toJson(withExtent = false): Record<string, unknown> {
    const { width, height, bandIds, timeExtent, mosaicRule, renderingRule } = this
    const originalExtent = this.bbox ?? this.extent
    const extent = withExtent && originalExtent ? normalize(originalExtent).getExtent()! : null
    const reference = extent && encodeReference(extent.spatialReference)
    return withoutNulls({
      bbox: extent && [extent.xmin, extent.ymin, extent.xmax, extent.ymax].join(),
      bboxSR: reference,
      size: width != null && height != null ? `${width},${height}` : null,
      imageSR: this.imageSpatialReference ? encodeReference(this.imageSpatialReference) : reference,
      format: this.format,
      interpolation: this.interpolation,
      compressionQuality: this.compressionQuality,
      noData: this.noData,
      noDataInterpretation: this.noDataInterpretation,
      compressionTolerance: this.compressionTolerance,
      adjustAspectRatio: this.adjustAspectRatio,
      bandIds: bandIds?.join(),
      mosaicRule: mosaicRule && JSON.stringify(mosaicRule.toJson()),
      renderingRule: renderingRule && JSON.stringify(renderingRule.toJson()),
      time: timeExtent && encodeTime(timeExtent),
    })
  }
}
