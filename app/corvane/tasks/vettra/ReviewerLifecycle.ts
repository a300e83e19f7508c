interface Status {
  description?: string
  /** The phase of reports with this status. */
  phase?: number
  /** The statuses that can come next, and the next phase. */
  next: number[]
  nextPhase: number
}

const codes = {
  UNKNOWN: 0,
  REVIEWED: 1,
  RESOLVED: 2,
  /** Misspelled, because services and callers use this name. */
  MARK_AS_EXCPETION: 3,
  ACCEPTABLE: 4,
  UNRESOLVED_EXCEPTION: 5,
  UNACCEPTABLE: 6,
  UNRESOLVED_UNACCEPTABLE: 7,
  UNRESOLVED_ACCEPTABLE: 8,
  EXCEPTION: 9,
  NEW: 10,
  PASSED: 11,
  FAILED: 12,
  REVIEW: 2,
  CORRECTION: 4,
  VERIFICATION: 6,
} as const
const { REVIEW, CORRECTION, VERIFICATION, RESOLVED, ACCEPTABLE, UNACCEPTABLE, EXCEPTION, PASSED, FAILED } =
  codes
const MARK_AS_EXCEPTION = codes.MARK_AS_EXCPETION

/** By status code. */
const statuses: Status[] = [
  {
    description: 'Unknown',
    phase: REVIEW,
    next: [RESOLVED, MARK_AS_EXCEPTION, PASSED, FAILED],
    nextPhase: CORRECTION,
  },
  { description: 'Reviewed', phase: REVIEW, next: [RESOLVED, MARK_AS_EXCEPTION], nextPhase: CORRECTION },
  { description: 'Resolved', phase: CORRECTION, next: [ACCEPTABLE, UNACCEPTABLE], nextPhase: VERIFICATION },
  {
    description: 'Mark As Exception',
    phase: CORRECTION,
    next: [EXCEPTION, UNACCEPTABLE],
    nextPhase: VERIFICATION,
  },
  { description: 'Acceptable', phase: VERIFICATION, next: [UNACCEPTABLE], nextPhase: REVIEW },
  { next: [EXCEPTION, UNACCEPTABLE], nextPhase: REVIEW },
  { description: 'Unacceptable', phase: REVIEW, next: [RESOLVED, MARK_AS_EXCEPTION], nextPhase: CORRECTION },
  { next: [RESOLVED, MARK_AS_EXCEPTION], nextPhase: CORRECTION },
  { next: [EXCEPTION, UNACCEPTABLE], nextPhase: REVIEW },
  { description: 'Exception', phase: VERIFICATION, next: [UNACCEPTABLE], nextPhase: REVIEW },
  { description: 'New', phase: REVIEW, next: [PASSED, FAILED], nextPhase: VERIFICATION },
  { description: 'Passed', phase: VERIFICATION, next: [FAILED], nextPhase: VERIFICATION },
  { description: 'Failed', phase: VERIFICATION, next: [PASSED], nextPhase: VERIFICATION },
]

const phases: Record<number, string> = {
  [REVIEW]: 'Review',
  [CORRECTION]: 'Correction',
  [VERIFICATION]: 'Verification',
}

/** The life cycle of a report: its review, the correction, and the verification of the correction. */
const ReviewerLifecycle = {
  declaredClass: 'corvane.tasks.vettra.ReviewerLifecycle',
  ...codes,
  LIFECYCLESTATUS_DESCRIPTIONS: statuses.map(({ description }) => description ?? null),
  LIFECYCLEPHASE_DESCRIPTIONS: phases,

  /** The code may be a string. */
  toLifecycleStatusString(code: number | string): string | null {
    return statuses[/^\d+$/.test(String(code)) ? Number(code) : -1]?.description ?? null
  },

  toLifecyclePhaseString(code: number | string): string | null {
    return phases[Number(code)] ?? null
  },

  getCurrentLifecyclePhase(status: number): string | null {
    return phases[statuses[status]?.phase ?? -1] ?? null
  },

  /** The next statuses that all given ones have in common, and the phase after those. Null if there are none. */
  getLifecycleInfo(
    status: number[] | null | undefined,
  ): { nextLifecycleStatus: number[]; nextLifecyclePhase: number } | null {
    if (!status?.length) return null
    const [first = [], ...others] = status.map((code) => ReviewerLifecycle._getNextStatus(code))
    const nextLifecycleStatus = first.filter((code) => others.every((list) => list.includes(code)))
    const [next] = nextLifecycleStatus
    if (next === undefined) return null
    return { nextLifecycleStatus, nextLifecyclePhase: ReviewerLifecycle._getNextLifecyclePhase(next) }
  },

  _getNextStatus(status: number): number[] {
    return statuses[status]?.next ?? []
  },

  _getNextLifecyclePhase(status: number): number {
    return statuses[status]?.nextPhase ?? -1
  },
}
export default ReviewerLifecycle
