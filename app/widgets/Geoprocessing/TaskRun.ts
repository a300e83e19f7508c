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

/** Milliseconds to wait for the service to accept a job that is being canceled, before the run ends without it. */
const patience = 2000

/** One run of the task, from collecting its values to its results. It can be canceled at any time. */
export default class TaskRun {
  #stop = new AbortController()
  #sent: Promise<JobInfo> | null = null

  constructor(private gp: Geoprocessor) {}

  /** Aborts when the run is canceled or its results are no longer needed. */
  get signal(): AbortSignal {
    return this.#stop.signal
  }

  /** Waits for `work`, but rejects as soon as the run is aborted. */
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

  /** Resolves when the job ends, even if it failed. `tell` is called with each status. */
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

  /** Also cancels the job on the service, even if the service hasn't accepted it yet. */
  async cancel(): Promise<void> {
    const stopped = this.#sent?.then(({ jobId }) => this.gp.cancelJob(jobId))
    const isSlow = new Promise<true>((resolve) => setTimeout(resolve, patience, true))
    // Don't make the user wait until a slow service accepts the job. It is canceled once that happens.
    if ((await Promise.race([this.#sent, isSlow])) === true) stopped?.catch(console.error)
    else await stopped
    this.leave()
  }

  /** Stops waiting, but lets the job continue on the service. */
  leave(): void {
    this.#stop.abort()
    void this.#sent?.then(({ jobId }) => this.gp.cancelJobStatusUpdates(jobId))
  }
}
