import GPMessage, { type MessageJSON } from './GPMessage'

/** A job as a service describes it. */
export interface JobJSON {
  jobId: string
  jobStatus: string
  messages?: MessageJSON[]
  /** Where its results are, by name, once it has succeeded. */
  results?: Record<string, { paramUrl: string }>
}

/** The status of a job. */
export default class JobInfo {
  static readonly STATUS_CANCELLED = 'corvaneJobCancelled'
  static readonly STATUS_CANCELLING = 'corvaneJobCancelling'
  static readonly STATUS_DELETED = 'corvaneJobDeleted'
  static readonly STATUS_DELETING = 'corvaneJobDeleting'
  static readonly STATUS_EXECUTING = 'corvaneJobExecuting'
  static readonly STATUS_FAILED = 'corvaneJobFailed'
  static readonly STATUS_NEW = 'corvaneJobNew'
  static readonly STATUS_SUBMITTED = 'corvaneJobSubmitted'
  static readonly STATUS_SUCCEEDED = 'corvaneJobSucceeded'
  static readonly STATUS_TIMED_OUT = 'corvaneJobTimedOut'
  static readonly STATUS_WAITING = 'corvaneJobWaiting'

  readonly declaredClass = 'corvane.tasks.JobInfo'
  jobId = ''
  /** One of the class's constants. */
  jobStatus = ''
  messages: GPMessage[] = []
  results?: JobJSON['results']

  constructor(json?: Partial<JobJSON> | null) {
    const messages = (json?.messages ?? []).map((message) => new GPMessage(message))
    Object.assign(this, json, { messages })
  }
}
