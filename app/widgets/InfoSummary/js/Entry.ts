import type { LayerRecord } from '../InfoSummaryConfig'
import type ClusterLayer from './ClusterLayer'
import type { Source } from './findSource'
import type LayerItem from './LayerItem'

/** A configured layer that the map has, with its line in the panel. */
export interface Entry {
  record: LayerRecord
  source: Source
  /** What is shown in the place of the layer itself. */
  cluster: ClusterLayer | null
  item: LayerItem
}
