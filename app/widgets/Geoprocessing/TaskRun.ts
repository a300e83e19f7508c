import { abortable } from 'corvane/deferredUtils'
import type Geoprocessor from 'corvane/tasks/Geoprocessor'
import type GPMessage from 'corvane/tasks/GPMessage'
import type JobInfo from 'corvane/tasks/JobInfo'
import type ParameterValue from 'corvane/tasks/ParameterValue'

type Values = Record<string, unknown>

export interface Answer {
  results: (ParameterValue | null)[]
  messages: GPMessage[]
}

/** Milliseconds. */
const patience = 2000

/** One run of the task, from its values to its end; it can be given up at any time. */
export default class TaskRun {
  #stop = new AbortController()
  #sent: Promise<JobInfo> | null = null

  constructor(private gp: Geoprocessor) {}

  /** Aborted when nobody waits for the run any more. */
  get signal(): AbortSignal {
    return this.#stop.signal
  }

  /** What somebody gave up fails at once, whatever it still waits for. */
  attend<T>(work: Promise<T>): Promise<T> {
    return new Promise((resolve, reject) => {
      this.signal.addEventListener('abort', () => reject(this.signal.reason), { once: true })
      work.then(resolve, reject)
    })
  }

  async execute(values: Values): Promise<Answer> {
    let messages: GPMessage[] = []
    const keep = (_: unknown, said: GPMessage[]) => (messages = said)
    const results = await abortable(this.gp.execute(values, keep), this.signal)
    return { results, messages }
  }

  /** Ends with the job, however that ended; `tell` hears how far it is. */
  submitJob(values: Values, tell: (job: JobInfo) => void): Promise<JobInfo> {
    const ended = new Promise<JobInfo>((resolve, reject) => {
      this.#sent = new Promise((takeJob) => {
        const hear = (job: JobInfo) => {
          takeJob(job)
          if (!this.signal.aborted) tell(job)
        }
        this.gp.submitJob(values, null, hear).then(resolve, reject)
      })
    })
    return this.attend(ended)
  }

  /** Stops the work at the service as well, also that of a job which is still being sent. */
  async cancel(): Promise<void> {
    const stopped = this.#sent?.then(({ jobId }) => this.gp.cancelJob(jobId))
    const isSlow = new Promise<true>((resolve) => setTimeout(resolve, patience, true))
    // Nobody waits for a service to take a job that isn't wanted any more; once it has, it is told.
    if ((await Promise.race([this.#sent, isSlow])) === true) stopped?.catch(console.error)
    else await stopped
    this.leave()
  }

  /** Only waits no more. */
  leave(): void {
    this.#stop.abort()
    void this.#sent?.then(({ jobId }) => this.gp.cancelJobStatusUpdates(jobId))
  }
}
