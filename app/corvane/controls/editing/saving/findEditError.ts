import type FeatureEditResult from '../../../layers/FeatureEditResult'
import type { EditResults } from '../../../layers/features/edits'

/** Why the service rejected a part of an edit. Null if everything was saved. */
export default function findEditError(results?: EditResults): FeatureEditResult['error'] {
  const failures = Object.values(results ?? {})
    .flat()
    .filter(({ success }) => !success)
  // Code 424 means that an edit failed only because of another one, so look for the original error first.
  const { error } = failures.find(({ error }) => error?.code !== 424) ?? failures[0] ?? {}
  return failures.length ? (error ?? new Error('')) : null
}
