/** A review session, in which reports are collected. */
export default class ReviewerSession {
  readonly declaredClass = 'corvane.tasks.vettra.ReviewerSession'

  constructor(
    public sessionId = Number.NaN,
    public sessionName = '',
    public userName = '',
    public versionName = '',
  ) {}

  /** The label for lists of sessions; empty if there is no session. */
  toString(): string {
    return Number.isNaN(this.sessionId) ? '' : `Session ${this.sessionId} : ${this.sessionName}`
  }
}
