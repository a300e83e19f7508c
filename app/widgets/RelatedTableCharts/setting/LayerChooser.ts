import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import RelatedLayerChooser from 'kesto/places/RelatedLayerChooser'
import type { LayerDetails } from '../RelatedTableChartsConfig'
import findTables from './findTables'

/** Chooses a layer of the map and one of the tables with numbers that are related to it. */
export default class LayerChooser extends RelatedLayerChooser<LayerDetails> {
  protected override findPairs(url: string, signal: AbortSignal, layer?: LayerInfo): Promise<LayerDetails[]> {
    return findTables(this.map, url, signal, layer)
  }

  protected override titleOf({ relatedLayerInfo }: LayerDetails): string | undefined {
    return relatedLayerInfo.title
  }
}
