import type FeatureEditResult from '../../../layers/FeatureEditResult'
import type { EditResults } from '../../../layers/features/edits'

/** Why the service rejected a part of an edit. Null if everything was saved. */
export default function refusalIn(results?: EditResults): FeatureEditResult['error'] {
  const refused = Object.values(results ?? {})
    .flat()
    .filter(({ success }) => !success)
  // Code 424 means that an edit failed only because of another one, so look for the original error first.
  const { error } = refused.find(({ error }) => error?.code !== 424) ?? refused[0] ?? {}
  return refused.length ? (error ?? new Error('')) : null
}
