import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import RelatedLayerChooser from 'kesto/places/RelatedLayerChooser'
import type { LayerDetails } from '../RelatedTableChartsConfig'
import findTables from './findTables'

/** Lets the user select a layer of the map, and one of its related tables with numeric fields. */
export default class LayerChooser extends RelatedLayerChooser<LayerDetails> {
  protected override findPairs(url: string, signal: AbortSignal, layer?: LayerInfo): Promise<LayerDetails[]> {
    return findTables(this.map, url, signal, layer)
  }

  protected override titleOf({ relatedLayerInfo }: LayerDetails): string | undefined {
    return relatedLayerInfo.title
  }
}
