import type Extent from '../geometry/Extent'
import type Geometry from '../geometry/Geometry'
import { getJsonType } from '../geometry/jsonUtils'
import { getScale } from '../geometry/scaleUtils'
import type DynamicLayerInfo from '../layers/DynamicLayerInfo'
import type LayerTimeOptions from '../layers/LayerTimeOptions'
import { _getLayersForScale, _serializeLayerDefinitions, _serializeTimeOptions } from '../layerUtils'
import type SpatialReference from '../SpatialReference'
import type TimeExtent from '../TimeExtent'
import { encodeReference, encodeTime } from './encoding'

/** Parameters for finding the features of a map service at a location. */
export default class IdentifyParameters {
  static readonly LAYER_OPTION_TOP = 'top'
  static readonly LAYER_OPTION_VISIBLE = 'visible'
  static readonly LAYER_OPTION_ALL = 'all'

  readonly declaredClass = 'corvane.tasks.IdentifyParameters'
  geometry: Geometry | null = null
  spatialReference: SpatialReference | null = null
  /** The only layers that are searched. */
  layerIds: number[] | null = null
  /** Pixels around the geometry that are searched, too. */
  tolerance: number | null = null
  returnGeometry = false
  /** The extent that the map shows, and its size in pixels. */
  mapExtent: Extent | null = null
  width = 400
  height = 400
  dpi = 96
  /** Conditions by layer ID. */
  layerDefinitions: (string | null | undefined)[] | null = null
  timeExtent: TimeExtent | null = null
  layerTimeOptions: (LayerTimeOptions | null | undefined)[] | null = null
  dynamicLayerInfos: DynamicLayerInfo[] | null = null
  /** Searches the topmost layer with a feature there, the visible layers, or all. */
  layerOption: string = IdentifyParameters.LAYER_OPTION_TOP
  maxAllowableOffset: number | null = null
  geometryPrecision: number | null = null

  /** The request's parameters. `geometry` replaces the record's own. */
  toJson({ geometry = this.geometry }: { geometry?: Geometry | null } = {}): Record<string, unknown> {
    const { mapExtent, layerIds, timeExtent } = this
    const reference =
      this.spatialReference ?? geometry?.spatialReference ?? mapExtent?.spatialReference ?? null
    const json: Record<string, unknown> = {
      tolerance: this.tolerance,
      returnGeometry: this.returnGeometry,
      imageDisplay: [this.width, this.height, this.dpi].join(),
      maxAllowableOffset: this.maxAllowableOffset,
      geometryPrecision: this.geometryPrecision,
      layers: this.layerOption + (layerIds ? `:${layerIds.join()}` : ''),
      layerDefs: _serializeLayerDefinitions(this.layerDefinitions),
      time: timeExtent && encodeTime(timeExtent),
      layerTimeOptions: _serializeTimeOptions(this.layerTimeOptions),
    }
    if (geometry) {
      json['geometry'] = JSON.stringify({ ...geometry.toJson(), spatialReference: undefined })
      json['geometryType'] = getJsonType(geometry)
    }
    if (reference) json['sr'] = encodeReference(reference)
    if (mapExtent) {
      const { xmin, ymin, xmax, ymax } = mapExtent
      json['mapExtent'] = [xmin, ymin, xmax, ymax].join()
    }
    if (this.dynamicLayerInfos?.length)
      json['dynamicLayers'] = this.#encodeDynamicLayers(this.dynamicLayerInfos)
    return json
  }

  #encodeDynamicLayers(infos: DynamicLayerInfo[]): string {
    const { mapExtent, layerIds, layerDefinitions, layerTimeOptions } = this
    const visibleIds = mapExtent && _getLayersForScale(getScale(mapExtent, this.width), infos)
    const layers = infos
      .filter(
        ({ id, subLayerIds }) =>
          !subLayerIds && (layerIds?.includes(id) ?? true) && (visibleIds?.includes(id) ?? true),
      )
      .map(({ id, source }) => ({
        id,
        source: source.toJson(),
        ...(layerDefinitions?.[id] && { definitionExpression: layerDefinitions[id] }),
        ...(layerTimeOptions?.[id] && { layerTimeOptions: layerTimeOptions[id].toJson() }),
      }))
    // Services treat an empty list as none at all, and would search their own layers.
    return JSON.stringify(layers.length ? layers : [{}])
  }
}
