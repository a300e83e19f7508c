import Evented from 'toolkit/Evented'
import { abortable } from '../deferredUtils'
import createIdempotencyKey from '../io/createIdempotencyKey'
import { withParameters } from '../io/parameters'
import { unreadableMessage } from '../io/readResponse'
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
import Task, { type Callback, type Errback, required } from './Task'

/** Values by the names of the tool's parameters. */
type ToolParameters = Record<string, unknown>
type Result = ParameterValue | null

/** The third argument of `then` is called with each status of the job. */
export interface RunningJob extends CancellablePromise<JobInfo> {
  then<Done = JobInfo, Failed = never>(
    done?: ((job: JobInfo) => Done | PromiseLike<Done>) | null,
    failed?: ((reason: unknown) => Failed | PromiseLike<Failed>) | null,
    progress?: ((job: JobInfo) => void) | null,
  ): Promise<Done | Failed>
}

const activeStatuses = [
  JobInfo.STATUS_SUBMITTED,
  JobInfo.STATUS_EXECUTING,
  JobInfo.STATUS_WAITING,
  JobInfo.STATUS_NEW,
] as string[]

/** Runs a tool of a geoprocessing service, either directly or as a job whose status is requested until it has ended. */
export default class Geoprocessor extends Task {
  override readonly declaredClass = 'corvane.tasks.Geoprocessor'
  /** Milliseconds between a job's status and the next request for it. */
  updateDelay = 1000
  /** Milliseconds to keep trying if the service can't be reached while a job is running. */
  retryTimeout = 30_000
  /** The coordinate system that the tool works in. */
  processSpatialReference: SpatialReference | null = null
  /** The coordinate system of the results. */
  outSpatialReference: SpatialReference | null = null
  /** For each job ID, the controller that stops the status requests. */
  #statusRequests = new Map<string, AbortController>()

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

  /** Another name for `outSpatialReference`. */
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

  /** Runs the tool. A result of an unknown type is null. */
  execute(
    parameters: ToolParameters,
    callback?: Callback<[Result[], GPMessage[]]>,
    errback?: Errback,
  ): CancellablePromise<Result[]> {
    const response = this.send<{ results: ParameterJSON[]; messages: MessageJSON[] }>(
      '/execute',
      this.#encodeParameters(parameters),
      { usePost: true },
    )
    return this.reportResult(
      response,
      ({ results, messages }): [Result[], GPMessage[]] => [
        required(results).map(decode),
        required(messages).map((message) => new GPMessage(message)),
      ],
      { hook: 'onExecuteComplete', callback, errback },
    )
  }

  /**
   * Runs the tool as a job, and reports its status until it has ended. The last `jobStatus` tells whether it succeeded.
   */
  submitJob(
    parameters: ToolParameters,
    callback?: Callback<[JobInfo]>,
    statusCallback?: Callback<[JobInfo]>,
    errback?: Errback,
  ): RunningJob {
    const controller = new AbortController()
    const progressEvents = new Evented<{ progress: JobInfo }>()
    const reportStatus = (job: JobInfo) => {
      this._successHandler([job], 'onStatusUpdate', statusCallback)
      progressEvents.emit('progress', job)
    }
    const content = { idempotencyKey: createIdempotencyKey(), ...this.#encodeParameters(parameters) }
    const submitted = this.send<JobJSON>('/submitJob', content, { usePost: true })
    const result = this.#waitForEnd(submitted, reportStatus, controller).then(
      (job) => {
        this._successHandler([job], 'onJobComplete', callback)
        return job
      },
      (error: Error) => {
        // Don't report an error to the caller that canceled the job.
        if (!controller.signal.aborted) this._errorHandler(error, errback)
        throw error
      },
    )
    const markAsHandled = () => result.catch(() => undefined)
    if (errback || this.hasListeners('error')) markAsHandled()
    controller.signal.addEventListener('abort', markAsHandled)
    const then: RunningJob['then'] = (done, failed, progress) => {
      if (progress) progressEvents.on('progress', progress)
      return Promise.prototype.then.call(result, done, failed) as never
    }
    return Object.assign(result, {
      then,
      cancel: (reason: Error = new DOMException('The request was canceled.', 'AbortError')) =>
        controller.abort(reason),
    })
  }

  async #waitForEnd(
    submitted: CancellablePromise<JobJSON>,
    reportStatus: (job: JobInfo) => void,
    controller: AbortController,
  ): Promise<JobInfo> {
    const { signal } = controller
    let job = readJob(await abortable(submitted, signal))
    const { jobId } = job
    this.#statusRequests.set(jobId, controller)
    try {
      for (;;) {
        signal.throwIfAborted()
        reportStatus(job)
        signal.throwIfAborted()
        if (!activeStatuses.includes(job.jobStatus)) return job
        await pause(this.updateDelay, signal)
        job = await this.#sendWithRetries(`/jobs/${jobId}`, readJob, signal)
      }
    } finally {
      this.#statusRequests.delete(jobId)
    }
  }

  /**
   * Repeats a request if the connection fails, because a short interruption shouldn't end a long job. If the service
   * refuses the request, this throws.
   */
  async #sendWithRetries<ResponseJSON, T>(
    operation: string,
    read: (response: ResponseJSON) => T,
    signal: AbortSignal,
    content?: object,
  ): Promise<T> {
    // Time during which the computer sleeps or the browser is offline doesn't count.
    let startedAt = performance.now()
    for (;;) {
      try {
        return read(await abortable(this.send<ResponseJSON>(operation, content), signal))
      } catch (error) {
        const { code, httpCode = 0 } = error as Partial<ServiceError>
        const isRejected = code !== undefined && httpCode < 500 && !(Number(code) >= 500)
        if (isRejected || signal.aborted) throw error
        if (!navigator.onLine) startedAt = performance.now()
        else if (performance.now() - startedAt > this.retryTimeout) throw error
        await pause(this.updateDelay, signal)
      }
    }
  }

  /** Stops the status requests for a job, which continues on the service. */
  cancelJobStatusUpdates(jobId: string): void {
    this.#statusRequests.get(jobId)?.abort()
  }

  checkJobStatus(
    jobId: string,
    callback?: Callback<[JobInfo]>,
    errback?: Errback,
  ): CancellablePromise<JobInfo> {
    return this.sendAndReport(`/jobs/${jobId}`, {}, readJob, { hook: 'onStatusUpdate', callback, errback })
  }

  /** Asks the service to cancel a job. The job's next status tells how it ended. */
  cancelJob(jobId: string, callback?: Callback<[JobJSON]>, errback?: Errback): CancellablePromise<JobJSON> {
    const response = this.send<JobJSON>(`/jobs/${jobId}/cancel`, {}, { usePost: true })
    return this.reportResult(response, (json): [JobJSON] => [json], {
      hook: 'onJobCancel',
      callback,
      errback,
    })
  }

  getResultData(
    jobId: string,
    resultName: string,
    callback?: Callback<[Result]>,
    errback?: Errback,
  ): CancellablePromise<Result> {
    const controller = new AbortController()
    const operation = `/jobs/${jobId}/results/${resultName}`
    const response = Object.assign(
      this.#sendWithRetries(operation, required<ParameterJSON>, controller.signal, { returnType: 'data' }),
      { cancel: (reason?: Error) => controller.abort(reason) },
    )
    const listeners = { hook: 'onGetResultDataComplete', callback, errback } as const
    return this.reportResult(response, (json): [Result] => [decode(json)], listeners)
  }

  /** Returns an image of a result, drawn by the service. */
  getResultImage(
    jobId: string,
    resultName: string,
    imageParameters: ImageParameters,
    callback?: Callback<[Result]>,
    errback?: Errback,
  ): CancellablePromise<Result> {
    const content = this._encode(imageParameters.toJson())
    return this.sendAndReport(`/jobs/${jobId}/results/${resultName}`, content, decode, {
      hook: 'onGetResultImageComplete',
      callback,
      errback,
    })
  }

  /** Returns a layer that shows a result of a job, drawn by the service. Without a name, it shows all results. */
  getResultImageLayer(
    jobId: string,
    resultName: string | null,
    imageParameters: ImageParameters | null,
    callback?: Callback<[OrluneDynamicMapServiceLayer]>,
  ): OrluneDynamicMapServiceLayer {
    const { path, query } = this._url
    const addQuery = (url: string) => withParameters(url, query ?? {})
    const layer =
      resultName == null
        ? new OrluneDynamicMapServiceLayer(
            addQuery(`${path.replace(/\/GPServer\/.*$/i, '')}/MapServer/jobs/${jobId}`),
            { imageParameters },
          )
        : new GPResultImageLayer(addQuery(`${path}/jobs/${jobId}/results/${resultName}`), { imageParameters })
    this._successHandler([layer], 'onGetResultImageLayerComplete', callback)
    return layer
  }

  /** Encodes the tool's parameters for a request. Values from the caller override those of the task. */
  #encodeParameters(parameters: ToolParameters): Record<string, unknown> {
    const { outSpatialReference: outReference, processSpatialReference: processReference } = this
    const record: ToolParameters = {
      'env:outSR': outReference && encodeReference(outReference),
      'env:processSR': processReference && encodeReference(processReference),
    }
    for (const [name, value] of Object.entries(parameters)) record[name] = this.#encodeValue(value)
    return this._encode(record)
  }

  /** Converts dates to numbers, and lists to JSON text. */
  #encodeValue(value: unknown): unknown {
    if (value instanceof Date) return value.getTime()
    if (!Array.isArray(value)) return value
    return JSON.stringify(
      value.map((item) => this._encode({ item: this.#encodeValue(item) }, true)['item'] ?? null),
    )
  }
}

function readJob(json: JobJSON): JobInfo {
  if (!json?.jobStatus) throw new ServiceError(unreadableMessage)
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
