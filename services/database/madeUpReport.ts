import type { TableRecord } from './Table'
import { type Chance, person } from './town'

export interface Finding {
  /** A session's id, as `review_sessions` begins. */
  session: 1 | 2 | 3
  layer: string
  feature?: number
  wrong: string
  notes?: string
  /** From 1, the worst, to 5. */
  severity: number
  /** The automatic check that found it. */
  check?: [group: string, title: string]
}

const day = 86_400_000
const staff = ['Ruth Olson', 'Omar Haddad', 'Clara Svoboda']

/** A report for trying, somewhere on its way from a review to a verified correction. */
export default function madeUpReport(chance: Chance, finding: Finding): TableRecord['attributes'] {
  const { session, layer, feature = null, wrong, notes = '', severity, check } = finding
  const status = chance.pick([1, 2, 1, 4, 3, 6, 9])
  const reported = Date.UTC(2025, chance.whole(0, 11), chance.whole(1, 28), chance.whole(13, 23))
  const corrected = status === 1 ? null : reported + chance.whole(1, 20) * day
  const verified = corrected && [4, 6, 9].includes(status) ? corrected + chance.whole(1, 9) * day : null
  return {
    sessionid: session,
    origintable: layer,
    featureid: feature,
    reviewstatus: wrong,
    notes,
    severity,
    lifecyclestatus: status,
    batchjobcheckgroup: check?.[0] ?? null,
    checktitle: check?.[1] ?? null,
    reviewtechnician: session === 3 ? 'Nightly checks' : session === 2 ? chance.pick(staff) : person(chance),
    reviewdateutc: reported,
    correctiontechnician: corrected && chance.pick(staff),
    correctiondateutc: corrected,
    verificationtechnician: verified && chance.pick(staff),
    verificationdateutc: verified,
  }
}
