import type Graphic from '../../graphic'
import type FeatureLayer from '../FeatureLayer'

/** A feature's object ID, or 0 if the feature isn't stored yet. */
export default function idOf({ attributes }: Graphic, { objectIdField }: FeatureLayer): number {
  return Number(attributes[objectIdField]) || 0
}
