import Legend, { type LegendOptions } from 'corvane/controls/Legend'
import BaseWidget from 'kesto/BaseWidget'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import outsideLegend from 'kesto/outsideLegend'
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
    legend.hideLayersInLegend = outsideLegend.sublayers(this.map)
    this.own(after(legend, '_createLegend', () => this.removeLegendOfBasemap()))
    legend.startup()
    this.own(layerInfos.on('layerInfosIsShowInMapChanged', () => this.onLayersVisibilityChange()))
  }

  onLayersVisibilityChange(): void {
    this.legend?.refresh()
  }

  /** The IDs of layers that the map's legend excludes. */
  _getInvalidLegendLayer(): string[] {
    return outsideLegend.layers(this.map)
  }

  /** Moves the excluded layers' parts to a hidden element, because the legend may still fill them. */
  removeLegendOfBasemap(): void {
    const removed = this.attached('removedDiv')
    removed.replaceChildren()
    for (const id of this._getInvalidLegendLayer()) {
      const part = document.getElementById(`${this.legend!.id}_${id}`)
      if (part) removed.append(part)
    }
  }
}
