import type FeatureEditResult from '../../../layers/FeatureEditResult'
import type { EditResults } from '../../../layers/features/edits'

/** Why something of an edit was refused; none when all of it is saved. */
export default function refusalIn(results?: EditResults): FeatureEditResult['error'] {
  const refused = Object.values(results ?? {})
    .flat()
    .filter(({ success }) => !success)
  // Of what was refused together, the first that was wrong by itself says more than those that went with it.
  const { error } = refused.find(({ error }) => error?.code !== 424) ?? refused[0] ?? {}
  return refused.length ? (error ?? new Error('')) : null
}
