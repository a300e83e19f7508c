import DashboardResult from 'corvane/tasks/vettra/DashboardResult'
import ReviewerLifecycle from 'corvane/tasks/vettra/ReviewerLifecycle'

const { REVIEW, CORRECTION, VERIFICATION } = ReviewerLifecycle
const phases = [REVIEW, CORRECTION, VERIFICATION]

/** Converts counts by status to counts by phase. A status without a phase isn't counted. */
export default function countPhases({ fieldValues, counts, filters }: DashboardResult): DashboardResult {
  const byPhase = new Map<number, number>()
  for (const [index, status] of fieldValues.entries()) {
    const name = ReviewerLifecycle.getCurrentLifecyclePhase(Number.parseInt(String(status), 10))
    const phase = phases.find((code) => ReviewerLifecycle.toLifecyclePhaseString(code) === name)
    if (phase) byPhase.set(phase, (byPhase.get(phase) ?? 0) + counts[index]!)
  }
  return Object.assign(new DashboardResult(), {
    fieldName: 'lifecyclephase',
    filters,
    fieldValues: [...byPhase.keys()],
    counts: [...byPhase.values()],
  })
}
