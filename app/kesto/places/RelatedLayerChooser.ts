import make from 'toolkit/make'
import LayerChooserFromMap from '../controls/LayerChooserFromMap'
import LayerChooserFromMapWithDropbox from '../controls/LayerChooserFromMapWithDropbox'
import EntryEditor from '../EntryEditor'
import type LayerInfo from '../LayerInfos/LayerInfo'
import template from './RelatedLayerChooser.html?raw'
import './css/relatedLayerChooser.css'

type Words = Record<
  | ('selectPolygonLayerLabel' | 'selectPolygonLayerHintText')
  | ('relatedLabel' | 'relatedHint' | 'nothingRelated' | 'ok' | 'cancel'),
  string
>

/** Lets the author select a layer of the map, and one that is related to it. */
export default abstract class RelatedLayerChooser<Pair> extends EntryEditor<Words> {
  static override baseClass = 'kesto-related-layer-chooser'
  static override templateString = template

  /** The type of geometry that layers must have, or "*" for any. */
  geometryType = '*'
  private related = this.attached<HTMLSelectElement>('related')
  private found: Pair[] = []

  /** Finds related layers for the one at a URL. `layer` is the selected one, because the map may have several there. */
  protected abstract findPairs(url: string, signal: AbortSignal, layer?: LayerInfo): Promise<Pair[]>
  /** The title of the related layer. */
  protected abstract titleOf(pair: Pair): string | undefined

  override startup(): void {
    super.startup()
    const { map, geometryType } = this
    const { andCombineFilters, createFeaturelayerFilter, createQueryableLayerFilter } = LayerChooserFromMap
    const layerChooser = new LayerChooserFromMap({
      multiple: false,
      showLayerTypes: ['FeatureLayer'],
      createMapResponse: map.webMapResponse as never,
      filter: andCombineFilters([createFeaturelayerFilter([geometryType]), createQueryableLayerFilter()]),
    })
    const box = this.own(new LayerChooserFromMapWithDropbox({ layerChooser }, this.attached('layer')))
    box.on('selection-change', () => {
      const [layer] = layerChooser.getSelectedItems()
      this.find(layer?.url, layer?.layerInfo)
    })
    box.startup()
  }

  /** Undefined until there is a related layer. */
  getLayerDetails(): Pair | undefined {
    return this.found[Number(this.related.value)]
  }

  private find(url?: string, layer?: LayerInfo): void {
    const status = this.attached('status')
    this.offer([])
    this.stopLoading(status)
    if (!url) return
    void this.load(
      (signal) => this.findPairs(url, signal, layer),
      (found) => {
        this.offer(found)
        const text = found.length ? '' : this.nls.nothingRelated
        status.replaceChildren(make('p', 'kesto-state-error-text', { textContent: text }))
      },
      status,
    )
  }

  private offer(found: Pair[]): void {
    this.found = found
    this.attached('status').replaceChildren()
    this.related.replaceChildren(
      ...found.map((pair, index) =>
        make('option', '', { value: String(index), textContent: this.titleOf(pair) ?? '' }),
      ),
    )
    this.related.disabled = !found.length
    this.allowOk(found.length > 0)
  }
}
