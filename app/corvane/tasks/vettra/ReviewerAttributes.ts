/** The content of a new report. Numbers may be strings. */
export default class ReviewerAttributes {
  readonly declaredClass = 'corvane.tasks.vettra.ReviewerAttributes'
  sessionId: number | string = Number.NaN
  /** From 1, the worst, to 5. */
  severity: number | string = Number.NaN
  /** The layer that the report is about. */
  resourceName: string | null = null
  reviewStatus: string | null = null
  reviewTechnician: string | null = null
  notes: string | null = null
  subtype: string | null = ''
  lifecycleStatus: number | string = Number.NaN

  /** The values that are set, as JSON text. */
  toJSON(): string {
    const { sessionId, severity, resourceName, reviewStatus, reviewTechnician, notes, subtype } = this
    const all = { sessionId, severity, resourceName, reviewStatus, reviewTechnician, notes, subtype }
    const entries = Object.entries({ ...all, lifecycleStatus: this.lifecycleStatus })
    return JSON.stringify(
      Object.fromEntries(entries.filter(([, value]) => !Number.isNaN(value ?? Number.NaN))),
    )
  }
}
