import Geoprocessor from '../../tasks/Geoprocessor'
import GPMessage from '../../tasks/GPMessage'
import JobInfo from '../../tasks/JobInfo'
import getAnalysisTexts from './shared/texts'

/** The events of a job. Each `message` is for the user. */
export interface JobEvents {
  'job-status': { jobId: string; jobStatus: string; message?: string }
  'job-success': object
  'job-result': { paramName: string; value: unknown }
  'job-cancel': object
  'job-fail': { type: 'warning' | 'error'; message: string; analysisReport?: string }
}

export type EmitJobEvent = <K extends keyof JobEvents>(type: K, event: JobEvents[K]) => void

/** A job counts as canceled as soon as the service begins to stop it, because that may take a while. */
const canceledStatuses: string[] = [JobInfo.STATUS_CANCELLED, JobInfo.STATUS_CANCELLING]

/** One run of a tool at the analysis service, from its submission to its results. */
export default class AnalysisJob {
  #task: Geoprocessor
  #jobId = ''
  #isCanceled = false

  constructor(
    url: string,
    private emit: EmitJobEvent,
  ) {
    this.#task = new Geoprocessor(url)
  }

  /** Resolves when the job has ended, whether it succeeded or not. Never rejects. */
  async run(parameters: Record<string, unknown>): Promise<void> {
    try {
      const job = await this.#task.submitJob(parameters, undefined, (job) => this.#handleUpdate(job))
      await this.#finish(job)
    } catch (error) {
      const message = (error as Error).message
      // If the job was never accepted, the user can correct the form. If it can't be followed any longer, cancel it.
      if (this.#jobId) this.#task.cancelJob(this.#jobId).catch(() => undefined)
      this.emit('job-fail', { type: this.#jobId ? 'error' : 'warning', message })
    }
  }

  /** Cancels the job. Rejects if the service can't be reached. */
  async cancel(): Promise<void> {
    this.#isCanceled = true
    if (this.#jobId) await this.#task.cancelJob(this.#jobId)
  }

  #handleUpdate({ jobId, jobStatus }: JobInfo): void {
    const isNew = !this.#jobId
    this.#jobId = jobId
    if (isNew && this.#isCanceled) this.#task.cancelJob(jobId).catch(() => undefined)
    // Success is reported together with the results.
    if (jobStatus !== JobInfo.STATUS_SUCCEEDED) this.emit('job-status', { jobId, jobStatus })
  }

  async #finish({ jobId, jobStatus, messages, results = {} }: JobInfo): Promise<void> {
    const joinMessages = (type: string) =>
      messages
        .filter((message) => message.type === type)
        .map(({ description }) => description)
        .join(' ')
    if (jobStatus === JobInfo.STATUS_SUCCEEDED) {
      const responses = await Promise.allSettled(
        Object.keys(results).map((name) => this.#task.getResultData(jobId, name)),
      )
      const message = joinMessages(GPMessage.TYPE_WARNING) || undefined
      this.emit('job-status', { jobId, jobStatus, message })
      this.emit('job-success', {})
      for (const result of responses) {
        if (result.status === 'rejected') {
          // Don't report a failure: the user would run the analysis again, and have all results twice.
          const message = getAnalysisTexts().unreadResult.replace('${reason}', () => result.reason.message)
          this.emit('job-status', { jobId, jobStatus, message })
        } else if (result.value) {
          const { paramName, value } = result.value
          this.emit('job-result', { paramName, value })
        }
      }
    } else if (canceledStatuses.includes(jobStatus)) this.emit('job-cancel', {})
    else {
      const message = joinMessages(GPMessage.TYPE_ERROR)
      this.emit('job-fail', { type: 'error', message, analysisReport: message })
    }
  }
}
