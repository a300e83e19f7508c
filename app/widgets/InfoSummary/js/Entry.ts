import type { LayerRecord } from '../InfoSummaryConfig'
import type ClusterLayer from './ClusterLayer'
import type { Source } from './findSource'
import type LayerItem from './LayerItem'

/** A configured layer that is on the map, with its line in the panel. */
export interface Entry {
  record: LayerRecord
  source: Source
  /** The clusters that are shown instead of the layer itself. */
  cluster: ClusterLayer | null
  item: LayerItem
}
