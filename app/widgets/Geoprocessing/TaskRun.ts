import { abortable } from 'corvane/deferredUtils'
import type Geoprocessor from 'corvane/tasks/Geoprocessor'
import type GPMessage from 'corvane/tasks/GPMessage'
import type JobInfo from 'corvane/tasks/JobInfo'
import type ParameterValue from 'corvane/tasks/ParameterValue'

type Values = Record<string, unknown>

export interface TaskResult {
  results: (ParameterValue | null)[]
  messages: GPMessage[]
}

/** Milliseconds to wait for the service to accept a job that is being canceled, before the run ends without it. */
const acceptTimeout = 2000

/** One run of the task, from collecting its values to its results. It can be canceled at any time. */
export default class TaskRun {
  #controller = new AbortController()
  #acceptedJob: Promise<JobInfo> | null = null

  constructor(private gp: Geoprocessor) {}

  /** Aborts when the run is canceled or its results are no longer needed. */
  get signal(): AbortSignal {
    return this.#controller.signal
  }

  /** Waits for `promise`, but rejects as soon as the run is aborted. */
  waitFor<T>(promise: Promise<T>): Promise<T> {
    return new Promise((resolve, reject) => {
      this.signal.addEventListener('abort', () => reject(this.signal.reason), { once: true })
      promise.then(resolve, reject)
    })
  }

  async execute(values: Values): Promise<TaskResult> {
    let messages: GPMessage[] = []
    const storeMessages = (_: unknown, newMessages: GPMessage[]) => (messages = newMessages)
    const results = await abortable(this.gp.execute(values, storeMessages), this.signal)
    return { results, messages }
  }

  /** Resolves when the job ends, even if it failed. `onStatus` is called with each status. */
  submitJob(values: Values, onStatus: (job: JobInfo) => void): Promise<JobInfo> {
    const completion = new Promise<JobInfo>((resolve, reject) => {
      this.#acceptedJob = new Promise((resolveJob) => {
        const handleStatus = (job: JobInfo) => {
          resolveJob(job)
          if (!this.signal.aborted) onStatus(job)
        }
        this.gp.submitJob(values, null, handleStatus).then(resolve, reject)
      })
    })
    return this.waitFor(completion)
  }

  /** Also cancels the job on the service, even if the service hasn't accepted it yet. */
  async cancel(): Promise<void> {
    const cancellation = this.#acceptedJob?.then(({ jobId }) => this.gp.cancelJob(jobId))
    const timeout = new Promise<true>((resolve) => setTimeout(resolve, acceptTimeout, true))
    // Don't make the user wait until a slow service accepts the job. It is canceled once that happens.
    if ((await Promise.race([this.#acceptedJob, timeout])) === true) cancellation?.catch(console.error)
    else await cancellation
    this.stopWaiting()
  }

  /** Stops waiting, but lets the job continue on the service. */
  stopWaiting(): void {
    this.#controller.abort()
    void this.#acceptedJob?.then(({ jobId }) => this.gp.cancelJobStatusUpdates(jobId))
  }
}
