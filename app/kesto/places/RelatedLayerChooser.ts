import make from 'toolkit/make'
import LayerChooserFromMap from '../controls/LayerChooserFromMap'
import LayerChooserFromMapWithDropbox from '../controls/LayerChooserFromMapWithDropbox'
import EntryEditor from '../EntryEditor'
import type LayerInfo from '../LayerInfos/LayerInfo'
import template from './RelatedLayerChooser.html?raw'
import './css/relatedLayerChooser.css'

type ChooserTexts = Record<
  | ('selectPolygonLayerLabel' | 'selectPolygonLayerHintText')
  | ('relatedLabel' | 'relatedHint' | 'nothingRelated' | 'ok' | 'cancel'),
  string
>

/** Lets the author select a layer of the map, and one that is related to it. */
export default abstract class RelatedLayerChooser<Pair> extends EntryEditor<ChooserTexts> {
  static override baseClass = 'kesto-related-layer-chooser'
  static override templateString = template

  /** The type of geometry that layers must have, or "*" for any. */
  geometryType = '*'
  private related = this.attached<HTMLSelectElement>('related')
  private pairs: Pair[] = []

  /** Finds the layers related to the one at `url`. `layer` tells apart several layers on the map with the same URL. */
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
    return this.pairs[Number(this.related.value)]
  }

  private find(url?: string, layer?: LayerInfo): void {
    const status = this.attached('status')
    this.showPairs([])
    this.stopLoading(status)
    if (!url) return
    void this.load(
      (signal) => this.findPairs(url, signal, layer),
      (pairs) => {
        this.showPairs(pairs)
        const text = pairs.length ? '' : this.nls.nothingRelated
        status.replaceChildren(make('p', 'kesto-state-error-text', { textContent: text }))
      },
      status,
    )
  }

  private showPairs(pairs: Pair[]): void {
    this.pairs = pairs
    this.attached('status').replaceChildren()
    this.related.replaceChildren(
      ...pairs.map((pair, index) =>
        make('option', '', { value: String(index), textContent: this.titleOf(pair) ?? '' }),
      ),
    )
    this.related.disabled = !pairs.length
    this.allowOk(pairs.length > 0)
  }
}
