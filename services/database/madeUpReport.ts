import type { TableRecord } from './Table'
import { person, type Random } from './town'

export interface Finding {
  /** The ID of one of the initial `review_sessions`. */
  session: 1 | 2 | 3
  layer: string
  feature?: number
  wrong: string
  notes?: string
  /** From 1 (worst) to 5. */
  severity: number
  /** The automatic check that found the error. */
  check?: [group: string, title: string]
}

const day = 86_400_000
const staff = ['Ruth Olson', 'Omar Haddad', 'Clara Svoboda']

/** A made-up report, at a random stage between the review and a verified correction. */
export default function madeUpReport(random: Random, finding: Finding): TableRecord['attributes'] {
  const { session, layer, feature = null, wrong, notes = '', severity, check } = finding
  const status = random.pick([1, 2, 1, 4, 3, 6, 9])
  const reported = Date.UTC(2025, random.whole(0, 11), random.whole(1, 28), random.whole(13, 23))
  const corrected = status === 1 ? null : reported + random.whole(1, 20) * day
  const verified = corrected && [4, 6, 9].includes(status) ? corrected + random.whole(1, 9) * day : null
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
    reviewtechnician: session === 3 ? 'Nightly checks' : session === 2 ? random.pick(staff) : person(random),
    reviewdateutc: reported,
    correctiontechnician: corrected && random.pick(staff),
    correctiondateutc: corrected,
    verificationtechnician: verified && random.pick(staff),
    verificationdateutc: verified,
  }
}
