import type Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import type { EditResults } from '../../../layers/features/edits'
import type StoredFile from '../../../unsaved/StoredFile'

/** Changes to save in one layer. */
export default interface LayerEdit {
  layer?: FeatureLayer | null
  adds?: Graphic[] | null
  /** An update without a geometry keeps the feature's shape. */
  updates?: Graphic[] | null
  deletes?: Graphic[] | null
  /** The features in `updates` before the change, if the caller knows their state. */
  preUpdates?: (Graphic | undefined)[]
  /** Attachments for the first new feature, which are uploaded once it is saved. */
  files?: StoredFile[]
  /** Some of the user's input is invalid, so the edit isn't sent yet. */
  hasInvalidInput?: boolean
  /** Makes the same change to many features. They are sent in batches, and those that fail don't affect the others. */
  isBatch?: boolean
  /** Called with each request when it is sent. */
  onSend?: (results: Promise<EditResults>) => void
  /** Called once, possibly much later. `isSaved` is false if the edit was given up, or if its user has signed out. */
  onEnd?: (isSaved: boolean) => void
  /** Lets the user correct a new feature in its form. Returns false if that is no longer possible. */
  reopenForm?: () => boolean
}
