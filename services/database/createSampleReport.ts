import type { TableRecord } from './Table'
import { createPersonName, type Random } from './town'

export interface Finding {
  /** The ID of one of the initial `review_sessions`. */
  session: 1 | 2 | 3
  layer: string
  feature?: number
  problem: string
  notes?: string
  /** From 1 (worst) to 5. */
  severity: number
  /** The automatic check that found the error. */
  check?: [group: string, title: string]
}

const day = 86_400_000
const staff = ['Ruth Olson', 'Omar Haddad', 'Clara Svoboda']

/** A made-up report, at a random stage between the review and a verified correction. */
export default function createSampleReport(random: Random, finding: Finding): TableRecord['attributes'] {
  const { session, layer, feature = null, problem, notes = '', severity, check } = finding
  const status = random.pick([1, 2, 1, 4, 3, 6, 9])
  const reportedAt = Date.UTC(2025, random.integer(0, 11), random.integer(1, 28), random.integer(13, 23))
  const correctedAt = status === 1 ? null : reportedAt + random.integer(1, 20) * day
  const verifiedAt =
    correctedAt && [4, 6, 9].includes(status) ? correctedAt + random.integer(1, 9) * day : null
  return {
    sessionid: session,
    origintable: layer,
    featureid: feature,
    reviewstatus: problem,
    notes,
    severity,
    lifecyclestatus: status,
    batchjobcheckgroup: check?.[0] ?? null,
    checktitle: check?.[1] ?? null,
    reviewtechnician:
      session === 3 ? 'Nightly checks' : session === 2 ? random.pick(staff) : createPersonName(random),
    reviewdateutc: reportedAt,
    correctiontechnician: correctedAt && random.pick(staff),
    correctiondateutc: correctedAt,
    verificationtechnician: verifiedAt && random.pick(staff),
    verificationdateutc: verifiedAt,
  }
}
