import type Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import type { EditResults } from '../../../layers/features/edits'
import type KeptFile from '../../../unsaved/KeptFile'

/** What is to be saved in one layer. */
export default interface LayerEdit {
  layer?: FeatureLayer | null
  adds?: Graphic[] | null
  /** One without a geometry keeps the feature's. */
  updates?: Graphic[] | null
  deletes?: Graphic[] | null
  /** The changed features as they were, from a tool that cuts or merges. */
  preUpdates?: (Graphic | undefined)[]
  /** What the first new feature gets once it is there. */
  files?: KeptFile[]
  /** Something that was entered for it can't be taken: it isn't sent yet. */
  isUnready?: boolean
  /** The same for many features: it is sent in portions, and what can be saved is, whatever becomes of the rest. */
  isBatch?: boolean
  /** Gets each request as it leaves. */
  sent?: (results: Promise<EditResults>) => void
  /** Once, however late it is: whether all of it is saved. Else it was given up, or belongs to somebody who left. */
  ended?: (isSaved: boolean) => void
  /** Has it put right where it can't be changed later; false when there is no form for that any more. */
  putRight?: () => boolean
}
