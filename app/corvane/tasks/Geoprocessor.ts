import Evented from 'toolkit/Evented'
import { abortable } from '../deferredUtils'
import { unreadable } from '../io/answer'
import { withParameters } from '../io/parameters'
import type ImageParameters from '../layers/ImageParameters'
import OrluneDynamicMapServiceLayer from '../layers/OrluneDynamicMapServiceLayer'
import { type CancellablePromise, ServiceError } from '../request'
import type SpatialReference from '../SpatialReference'
import { encodeReference } from './encoding'
import GPMessage, { type MessageJSON } from './GPMessage'
import GPResultImageLayer from './GPResultImageLayer'
import decode, { type ParameterJSON } from './geoprocessing/decode'
import JobInfo, { type JobJSON } from './JobInfo'
import type ParameterValue from './ParameterValue'
import Task, { type Callback, type Errback, known } from './Task'

/** Values by the names that the tool gives its parameters. */
type Parameters = Record<string, unknown>
type Result = ParameterValue | null

/** A third function of its `then` hears how far the job is. */
export interface RunningJob extends CancellablePromise<JobInfo> {
  then<Done = JobInfo, Failed = never>(
    done?: ((job: JobInfo) => Done | PromiseLike<Done>) | null,
    failed?: ((reason: unknown) => Failed | PromiseLike<Failed>) | null,
    progress?: ((job: JobInfo) => void) | null,
  ): Promise<Done | Failed>
}

const running = [
  JobInfo.STATUS_SUBMITTED,
  JobInfo.STATUS_EXECUTING,
  JobInfo.STATUS_WAITING,
  JobInfo.STATUS_NEW,
] as string[]

/** Runs one tool of a geoprocessing service: at once, or as a job that is asked about until it has ended. */
export default class Geoprocessor extends Task {
  override readonly declaredClass = 'corvane.tasks.Geoprocessor'
  /** Milliseconds from one answer about a job to the next question. */
  updateDelay = 1000
  /** Milliseconds in which a service that can't be reached may come back to a running job. */
  patience = 30_000
  /** The system that the tool works in. */
  processSpatialReference: SpatialReference | null = null
  /** The system of its results. */
  outSpatialReference: SpatialReference | null = null
  /** What ends the questions about a job, by its id. */
  #asking = new Map<string, AbortController>()

  constructor(url: string) {
    super(url)
    this._url.path = this._url.path.replace(/\/+$/, '')
    this._eventMap = {
      'execute-complete': ['results', 'messages'],
      'get-result-data-complete': ['result'],
      'get-result-image-complete': ['mapImage'],
      'get-result-image-layer-complete': ['layer'],
      'job-cancel': ['jobInfo'],
      'job-complete': ['jobInfo'],
      'status-update': ['jobInfo'],
    }
    this.registerConnectEvents()
  }

  /** The same under its other name. */
  get outputSpatialReference(): SpatialReference | null {
    return this.outSpatialReference
  }

  set outputSpatialReference(reference: SpatialReference | null) {
    this.outSpatialReference = reference
  }

  setUpdateDelay(delay: number): void {
    this.updateDelay = delay
  }

  setProcessSpatialReference(reference: SpatialReference | null): void {
    this.processSpatialReference = reference
  }

  setOutSpatialReference(reference: SpatialReference | null): void {
    this.outSpatialReference = reference
  }

  setOutputSpatialReference(reference: SpatialReference | null): void {
    this.outSpatialReference = reference
  }

  /** Runs the tool; null stands for a result of a kind that isn't known. */
  execute(
    parameters: Parameters,
    callback?: Callback<[Result[], GPMessage[]]>,
    errback?: Errback,
  ): CancellablePromise<Result[]> {
    const asked = this.send<{ results: ParameterJSON[]; messages: MessageJSON[] }>(
      '/execute',
      this.#content(parameters),
      { usePost: true },
    )
    return this.tell(
      asked,
      ({ results, messages }): [Result[], GPMessage[]] => [
        known(results).map(decode),
        known(messages).map((message) => new GPMessage(message)),
      ],
      { hook: 'onExecuteComplete', callback, errback },
    )
  }

  /**
   * Has the service run the tool as a job, and tells how far it is until it has ended, well or badly: that is in
   * the `jobStatus`.
   */
  submitJob(
    parameters: Parameters,
    callback?: Callback<[JobInfo]>,
    statusCallback?: Callback<[JobInfo]>,
    errback?: Errback,
  ): RunningJob {
    const stop = new AbortController()
    const followers = new Evented<{ progress: JobInfo }>()
    const tellStatus = (job: JobInfo) => {
      this._successHandler([job], 'onStatusUpdate', statusCallback)
      followers.emit('progress', job)
    }
    const submitted = this.send<JobJSON>('/submitJob', this.#content(parameters), { usePost: true })
    const result = this.#end(submitted, tellStatus, stop).then(
      (job) => {
        this._successHandler([job], 'onJobComplete', callback)
        return job
      },
      (error: Error) => {
        // Who stopped it knows.
        if (!stop.signal.aborted) this._errorHandler(error, errback)
        throw error
      },
    )
    const isHeard = () => result.catch(() => undefined)
    if (errback || this.hasListeners('error')) isHeard()
    stop.signal.addEventListener('abort', isHeard)
    const then: RunningJob['then'] = (done, failed, progress) => {
      if (progress) followers.on('progress', progress)
      return Promise.prototype.then.call(result, done, failed) as never
    }
    return Object.assign(result, {
      then,
      cancel: (reason: Error = new DOMException('The request was canceled.', 'AbortError')) =>
        stop.abort(reason),
    })
  }

  async #end(
    submitted: CancellablePromise<JobJSON>,
    tellStatus: (job: JobInfo) => void,
    stop: AbortController,
  ): Promise<JobInfo> {
    const { signal } = stop
    let job = jobIn(await abortable(submitted, signal))
    const { jobId } = job
    this.#asking.set(jobId, stop)
    try {
      for (;;) {
        signal.throwIfAborted()
        tellStatus(job)
        signal.throwIfAborted()
        if (!running.includes(job.jobStatus)) return job
        await pause(this.updateDelay, signal)
        job = await this.#insist(`/jobs/${jobId}`, jobIn, signal)
      }
    } finally {
      this.#asking.delete(jobId)
    }
  }

  /** A line that is down for a moment doesn't end a job of many minutes; what the service refuses does. */
  async #insist<Answer, T>(
    operation: string,
    read: (answer: Answer) => T,
    signal: AbortSignal,
    content?: object,
  ): Promise<T> {
    // A computer that sleeps isn't waiting, nor is a browser that has no line at all.
    let begin = performance.now()
    for (;;) {
      try {
        return read(await abortable(this.send<Answer>(operation, content), signal))
      } catch (error) {
        const { code, httpCode = 0 } = error as Partial<ServiceError>
        const isRefused = code !== undefined && httpCode < 500 && !(Number(code) >= 500)
        if (isRefused || signal.aborted) throw error
        if (!navigator.onLine) begin = performance.now()
        else if (performance.now() - begin > this.patience) throw error
        await pause(this.updateDelay, signal)
      }
    }
  }

  /** Stops asking about a job, which goes on at the service. */
  cancelJobStatusUpdates(jobId: string): void {
    this.#asking.get(jobId)?.abort()
  }

  checkJobStatus(
    jobId: string,
    callback?: Callback<[JobInfo]>,
    errback?: Errback,
  ): CancellablePromise<JobInfo> {
    return this.ask(`/jobs/${jobId}`, {}, jobIn, { hook: 'onStatusUpdate', callback, errback })
  }

  /** Has the service end a job; how it ended comes with the next answer about it. */
  cancelJob(jobId: string, callback?: Callback<[JobJSON]>, errback?: Errback): CancellablePromise<JobJSON> {
    const asked = this.send<JobJSON>(`/jobs/${jobId}/cancel`, {}, { usePost: true })
    return this.tell(asked, (json): [JobJSON] => [json], { hook: 'onJobCancel', callback, errback })
  }

  getResultData(
    jobId: string,
    resultName: string,
    callback?: Callback<[Result]>,
    errback?: Errback,
  ): CancellablePromise<Result> {
    const stop = new AbortController()
    const operation = `/jobs/${jobId}/results/${resultName}`
    const asked = Object.assign(
      this.#insist(operation, known<ParameterJSON>, stop.signal, { returnType: 'data' }),
      { cancel: (reason?: Error) => stop.abort(reason) },
    )
    const listeners = { hook: 'onGetResultDataComplete', callback, errback } as const
    return this.tell(asked, (json): [Result] => [decode(json)], listeners)
  }

  /** A result as the service draws it. */
  getResultImage(
    jobId: string,
    resultName: string,
    imageParameters: ImageParameters,
    callback?: Callback<[Result]>,
    errback?: Errback,
  ): CancellablePromise<Result> {
    const content = this._encode(imageParameters.toJson())
    return this.ask(`/jobs/${jobId}/results/${resultName}`, content, decode, {
      hook: 'onGetResultImageComplete',
      callback,
      errback,
    })
  }

  /** A layer that shows one result of a job, or without a name all of them, as the service draws them. */
  getResultImageLayer(
    jobId: string,
    resultName: string | null,
    imageParameters: ImageParameters | null,
    callback?: Callback<[OrluneDynamicMapServiceLayer]>,
  ): OrluneDynamicMapServiceLayer {
    const { path, query } = this._url
    const address = (below: string) => withParameters(below, query ?? {})
    const layer =
      resultName == null
        ? new OrluneDynamicMapServiceLayer(
            address(`${path.replace(/\/GPServer\/.*$/i, '')}/MapServer/jobs/${jobId}`),
            { imageParameters },
          )
        : new GPResultImageLayer(address(`${path}/jobs/${jobId}/results/${resultName}`), { imageParameters })
    this._successHandler([layer], 'onGetResultImageLayerComplete', callback)
    return layer
  }

  /** The tool's parameters as a request carries them; what the caller gives under a name wins. */
  #content(parameters: Parameters): Record<string, unknown> {
    const { outSpatialReference: out, processSpatialReference: process } = this
    const record: Parameters = {
      'env:outSR': out && encodeReference(out),
      'env:processSR': process && encodeReference(process),
    }
    for (const [name, value] of Object.entries(parameters)) record[name] = this.#plain(value)
    return this._encode(record)
  }

  /** Dates are numbers, lists the JSON text of their entries' structures. */
  #plain(value: unknown): unknown {
    if (value instanceof Date) return value.getTime()
    if (!Array.isArray(value)) return value
    return JSON.stringify(
      value.map((item) => this._encode({ item: this.#plain(item) }, true)['item'] ?? null),
    )
  }
}

function jobIn(json: JobJSON): JobInfo {
  if (!json?.jobStatus) throw new ServiceError(unreadable)
  return new JobInfo(json)
}

function pause(milliseconds: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(resolve, milliseconds)
    signal.addEventListener('abort', () => {
      clearTimeout(timer)
      reject(signal.reason)
    })
  })
}
