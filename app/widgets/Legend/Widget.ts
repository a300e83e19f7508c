import Legend, { type LegendOptions } from 'corvane/controls/Legend'
import { partsOf } from 'corvane/controls/legend/layers'
import type { WebMapJSON } from 'corvane/orlune/webMap/WebMap'
import BaseWidget from 'kesto/BaseWidget'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import { after } from 'toolkit/aspect'
import type texts from './nls/strings.json'

/** The legend of the map's operational layers. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-legend'

  override name = 'Legend'
  legend: Legend | null = null

  override startup(): void {
    super.startup()
    void this.load(
      () => LayerInfos.getInstance(this.map, this.map.itemInfo),
      (layerInfos) => this.showLegend(layerInfos),
    )
  }

  private showLegend(layerInfos: LayerInfos): void {
    const options = { ...(this.config['legend'] as LegendOptions | undefined), map: this.map }
    const legend = this.own(new Legend(options, this.attached('legendDiv')))
    this.legend = legend
    legend.hideLayersInLegend = this.hiddenSublayers
    this.own(after(legend, '_createLegend', () => this.removeLegendOfBasemap()))
    legend.startup()
    this.own(layerInfos.on('layerInfosIsShowInMapChanged', () => this.onLayersVisibilityChange()))
  }

  onLayersVisibilityChange(): void {
    this.legend?.refresh()
  }

  private get webMap(): WebMapJSON | undefined {
    return this.map.itemInfo?.itemData
  }

  private get hiddenSublayers(): Record<string, number[]> {
    const entries = this.webMap?.operationalLayers ?? []
    return Object.fromEntries(
      entries.map(({ id, layers = [] }) => [
        id,
        layers.filter(({ showLegend }) => showLegend === false).map((layer) => layer.id),
      ]),
    )
  }

  /** Ids of the layers that the legend of the map leaves out. */
  _getInvalidLegendLayer(): string[] {
    const { map, webMap } = this
    const layers = map.layerIds.map((id) => map.getLayer(id)!)
    const ids = webMap
      ? [
          ...(webMap.baseMap?.baseMapLayers ?? []).map(({ id }) => id),
          ...(webMap.operationalLayers ?? []).flatMap(unlisted),
          ...layers.filter((layer) => layer._basemapGalleryLayerType).map(({ id }) => id),
        ]
      : layers.filter((layer) => !layer.isOperationalLayer).map(({ id }) => id)
    const known = [...ids, map.getBasemap()].filter((id): id is string => !!id)
    // The features of documents and feeds have layers of their own.
    return known.flatMap((id) => {
      const layer = map.getLayer(id)
      return [id, ...((layer && partsOf(layer)) ?? []).map((part) => part.id)]
    })
  }

  /** Their parts stay in the page, where the legend may still fill them. */
  removeLegendOfBasemap(): void {
    const removed = this.attached('removedDiv')
    removed.replaceChildren()
    for (const id of this._getInvalidLegendLayer()) {
      const part = document.getElementById(`${this.legend!.id}_${id}`)
      if (part) removed.append(part)
    }
  }
}

/** What an entry of a web map keeps out of the legend; a collection may do so with some of its layers. */
function unlisted({
  id,
  showLegend,
  featureCollection,
}: NonNullable<WebMapJSON['operationalLayers']>[number]): (string | undefined)[] {
  const isOut = showLegend === false
  const parts = (featureCollection?.layers ?? []).filter(
    (part) => isOut || featureCollection!.showLegend === false || part.showLegend === false,
  )
  return [...(isOut ? [id] : []), ...parts.map((part) => part.id)]
}
