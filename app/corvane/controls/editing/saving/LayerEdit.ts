import type Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'

/** What is to be saved in one layer. */
export default interface LayerEdit {
  layer?: FeatureLayer | null
  adds?: Graphic[] | null
  /** One without a geometry keeps the feature's. */
  updates?: Graphic[] | null
  deletes?: Graphic[] | null
  /** The changed features as they were, from a tool that cuts or merges. */
  preUpdates?: Graphic[]
}
