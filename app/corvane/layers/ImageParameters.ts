import type Extent from '../geometry/Extent'
import { _serializeLayerDefinitions, _serializeTimeOptions } from '../layerUtils'
import type SpatialReference from '../SpatialReference'
import type TimeExtent from '../TimeExtent'
import { encodeReference, encodeTime } from '../tasks/encoding'
import type LayerTimeOptions from './LayerTimeOptions'

type Properties = Partial<Omit<ImageParameters, 'declaredClass' | 'toJson'>>

/** The parameters of an image that a map service draws. */
export default class ImageParameters {
  readonly declaredClass: string = 'corvane.layers.ImageParameters'

  bbox: Extent | null = null
  width: number | null = null
  height: number | null = null
  dpi: number | null = null
  format: string | null = null
  imageSpatialReference: SpatialReference | null = null
  layerIds: number[] | null = null
  /** Whether to show or hide the layers in `layerIds`, or add them to or remove them from the service's defaults. */
  layerOption: 'exclude' | 'hide' | 'include' | 'show' | null = null
  /** By layer ID. */
  layerDefinitions: (string | null | undefined)[] | Record<number, string> | null = null
  timeExtent: TimeExtent | null = null
  layerTimeOptions: (LayerTimeOptions | null | undefined)[] | null = null
  transparent: boolean | null = null

  constructor(properties: Properties = {}) {
    Object.assign(this, properties)
  }

  /** The parameters for the service's `export` operation. The service decides those that aren't set. */
  toJson(): Record<string, unknown> {
    const { bbox, width, height, dpi, format, transparent, layerIds, timeExtent } = this
    const reference = this.imageSpatialReference ?? bbox?.spatialReference
    const layerDefs = _serializeLayerDefinitions(this.layerDefinitions)
    const layerTimeOptions = _serializeTimeOptions(this.layerTimeOptions)
    return {
      ...(bbox && {
        bbox: [bbox.xmin, bbox.ymin, bbox.xmax, bbox.ymax].join(),
        bboxSR: encodeReference(bbox.spatialReference),
      }),
      ...(reference && { imageSR: encodeReference(reference) }),
      ...(width && height && { size: `${width},${height}` }),
      ...(dpi && { dpi }),
      ...(format && { format }),
      ...(transparent != null && { transparent }),
      ...(layerIds && { layers: `${this.layerOption ?? 'show'}:${layerIds.join()}` }),
      ...(layerDefs && { layerDefs }),
      ...(timeExtent && { time: encodeTime(timeExtent) }),
      ...(layerTimeOptions && { layerTimeOptions }),
    }
  }
}
