import LayerChooserFromMap from 'kesto/controls/LayerChooserFromMap'
import LayerChooserFromMapWithDropbox from 'kesto/controls/LayerChooserFromMapWithDropbox'
import EntryEditor from 'kesto/EntryEditor'
import make from 'toolkit/make'
import type { LayerDetails } from '../RelatedTableChartsConfig'
import findTables from './findTables'
import template from './LayerChooser.html?raw'
import type texts from './nls/strings.json'

type Words = (typeof texts)['layerChooser'] & { ok: string; cancel: string }

/** Chooses a layer of the map and one of the tables with numbers that are related to it. */
export default class LayerChooser extends EntryEditor<Words> {
  static override baseClass = 'kesto-widget-RelatedTableCharts-layer-chooser'
  static override templateString = template

  /** Of the layers that can be chosen; "*" for any. */
  geometryType = '*'
  private tables = this.attached<HTMLSelectElement>('tables')
  private found: LayerDetails[] = []

  override startup(): void {
    super.startup()
    const { map, geometryType } = this
    const { andCombineFilters, createFeaturelayerFilter, createQueryableLayerFilter } = LayerChooserFromMap
    const layerChooser = new LayerChooserFromMap({
      ...{ multiple: false, showLayerTypes: ['FeatureLayer'] },
      createMapResponse: map.webMapResponse as never,
      filter: andCombineFilters([createFeaturelayerFilter([geometryType]), createQueryableLayerFilter()]),
    })
    const box = this.own(new LayerChooserFromMapWithDropbox({ layerChooser }, this.attached('layer')))
    box.on('selection-change', ([layer]) => this.findTables(layer?.url))
    box.startup()
  }

  /** Nothing until there is a table. */
  getLayerDetails(): LayerDetails | undefined {
    return this.found[Number(this.tables.value)]
  }

  private findTables(url: string | null | undefined): void {
    this.offer([])
    if (!url) return
    void this.load(
      (signal) => findTables(this.map, url, signal),
      (found) => {
        this.offer(found)
        const text = found.length ? '' : this.nls.polygonLayerNotHavingRelationships
        this.attached('status').replaceChildren(make('p', 'kesto-state-error-text', { textContent: text }))
      },
      this.attached('status'),
    )
  }

  private offer(found: LayerDetails[]): void {
    this.found = found
    this.attached('status').replaceChildren()
    this.tables.replaceChildren(
      ...found.map(({ relatedLayerInfo }, index) =>
        make('option', '', { value: String(index), textContent: relatedLayerInfo.title ?? '' }),
      ),
    )
    this.tables.disabled = !found.length
    this.allowOk(found.length > 0)
  }
}
