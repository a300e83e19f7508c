/** A round of reviewing, in which reports are gathered. */
export default class ReviewerSession {
  readonly declaredClass = 'corvane.tasks.vettra.ReviewerSession'

  constructor(
    public sessionId = Number.NaN,
    public sessionName = '',
    public userName = '',
    public versionName = '',
  ) {}

  /** What people choose it by; nothing for none. */
  toString(): string {
    return Number.isNaN(this.sessionId) ? '' : `Session ${this.sessionId} : ${this.sessionName}`
  }
}
