import type { PopupInfo } from 'corvane/controls/popup/PopupInfo'
import { heed } from 'corvane/deferredUtils'
import type Polygon from 'corvane/geometry/Polygon'
import type Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type Query from 'corvane/tasks/query'
import type LayerInfo from '../LayerInfos/LayerInfo'

/** A layer of a tab, as it is asked. */
export default class Source {
  /** None for a layer that can't be asked for features; fails for one that isn't there. */
  static async open(info: LayerInfo, failure: string): Promise<Source | null> {
    const layer = (await info.getLayerObject()) as FeatureLayer | null
    if (!layer) throw new Error(failure.replace('${layer}', () => info.title ?? ''))
    return 'queryFeatures' in layer ? new Source(info, layer) : null
  }

  private constructor(
    readonly info: LayerInfo,
    readonly layer: FeatureLayer,
  ) {}

  get popupInfo(): PopupInfo | null {
    return this.info.getPopupInfo() as PopupInfo | null
  }

  /** Names of fields: the chosen ones, else those of the pop-up, else all. */
  fieldsToShow(chosen: string[]): string[] {
    const inPopup = this.popupInfo?.fieldInfos?.filter(({ visible }) => visible).map((info) => info.fieldName)
    return this.known(chosen.length ? chosen : (inPopup ?? this.layer.fields.map(({ name }) => name)))
  }

  /** Each field once. What has left the layer, or was never in it, would have the question refused. */
  known(names: string[]): string[] {
    return [...new Set(names)].filter((name) => this.layer.fields.some((field) => field.name === name))
  }

  /** All features that meet an area, page after page, however few the service hands out at once. */
  async *read(area: Polygon, query: Partial<Query>, signal: AbortSignal): AsyncGenerator<Graphic[]> {
    const { layer } = this
    const asked = layer.queryIds({ geometry: area, where: this.condition })
    const ids = (await heed(asked, signal)) ?? []
    const size = layer.maxRecordCount || 1000
    for (let at = 0; at < ids.length; at += size) {
      const objectIds = ids.slice(at, at + size) as number[]
      const page = layer.queryFeatures({ ...query, objectIds, outSpatialReference: area.spatialReference })
      yield (await heed(page, signal)).features
    }
  }

  /** What a sublayer is filtered by on the map; other layers know that themselves. */
  private get condition(): string | null {
    const { layerInfo, subId } = this.info.originOperLayer.mapService ?? {}
    const definitions = layerInfo?.service.layerDefinitions as Record<number, string> | null | undefined
    return definitions?.[subId!] || null
  }
}
