import { forwardCancel } from '../deferredUtils'
import Evented, { type EventMap } from '../Evented'
import Geometry from '../geometry/Geometry'
import { normalize } from '../geometry/normalizeUtils'
import { toPlainJson } from '../io/parameters'
import { unreadableMessage } from '../io/readResponse'
import request, { type CancellablePromise, ServiceError } from '../request'
import { type UrlParts, urlToObject } from '../urlUtils'

export type Callback<Values extends unknown[]> = ((...values: Values) => void) | null
export type Errback = ((error: Error) => void) | null

/** The functions that are notified when an operation ends, besides its caller. */
export interface Listeners<Values extends unknown[]> {
  hook?: string
  callback?: Callback<Values>
  errback?: Errback
}

/** The functions that settle the promise of a task's custom operation, as in `Promise.withResolvers`. */
export interface Deferred {
  resolve(value: unknown): void
  reject(error: Error): void
}

/** An object with its own JSON format. For a feature set, geometries can be given that replace its own. */
interface HasJson {
  toJson(geometries?: (Geometry | null)[]): unknown
  features?: { geometry: Geometry | null }[]
}

/** The client of one or more operations of a service. Each reports its result with a hook, callbacks, and a promise. */
export default class Task extends Evented {
  readonly declaredClass: string = 'corvane.tasks.Task'
  url: string
  /** The parts of the URL. The parameters in its query are sent with every request. */
  _url: UrlParts
  /** Whether geometries beyond the date line are normalized before they are sent. */
  normalization = true

  constructor(url: string) {
    super()
    this.url = url
    this._url = urlToObject(url)
    // Tasks pass this method on as a function.
    this._errorHandler = this._errorHandler.bind(this)
  }

  onError(_error: Error): void {}

  override registerConnectEvents(): void {
    this._eventMap = { error: ['error'], ...this._eventMap } satisfies EventMap
    super.registerConnectEvents()
  }

  /** Calls the hook, which fires its event, and then the callback. The promise gets the first value. */
  _successHandler<Values extends unknown[]>(
    values: Values,
    hook?: string | null,
    callback?: Callback<Values>,
    deferred?: Deferred | null,
  ): void {
    if (hook)
      notify(() => (this as unknown as Record<string, (...args: unknown[]) => void>)[hook]?.(...values))
    notify(() => callback?.(...values))
    deferred?.resolve(values[0])
  }

  _errorHandler(error: Error, errback?: Errback, deferred?: Deferred | null): void {
    notify(() => this.onError(error))
    notify(() => errback?.(error))
    deferred?.reject(error)
  }

  /**
   * Encodes a record for a request, without properties that aren't set. Objects with a JSON format become JSON text, or
   * plain objects if `keepsStructure` is set. Geometries are normalized.
   */
  _encode(record: object, keepsStructure = false): Record<string, unknown> {
    const content: Record<string, unknown> = {}
    for (const [name, value] of Object.entries(record)) {
      if (value == null || typeof value === 'function') continue
      if (!hasJson(value)) content[name] = value
      else {
        const json = toPlainJson(this.normalization ? toNormalizedJson(value) : value.toJson())
        content[name] = keepsStructure ? json : JSON.stringify(json)
      }
    }
    return content
  }

  /** Requests `operation` from the task's service. With `usePost`, the parameters are sent as a form. */
  protected send<ResponseJSON>(
    operation: string,
    content: object = {},
    { usePost }: { usePost?: boolean } = {},
  ): CancellablePromise<ResponseJSON> {
    return request<ResponseJSON>({
      url: this._url.path + operation,
      content: { ...this._url.query, f: 'json', ...content },
      urlQuery: this._url.query,
      usePost,
    })
  }

  /** Reports what `read` returns for a response to all listeners. The caller gets the first value. */
  protected reportResult<ResponseJSON, Values extends [unknown, ...unknown[]]>(
    pending: CancellablePromise<ResponseJSON>,
    read: (response: NonNullable<ResponseJSON>) => Values | Promise<Values>,
    listeners: Listeners<Values> = {},
  ): CancellablePromise<Values[0]> {
    const { hook, callback, errback } = listeners
    const result = pending
      .then(async (response) => {
        try {
          return await read(required(response))
        } catch (error) {
          // The response is a record, but not the expected one.
          throw error instanceof TypeError
            ? new ServiceError(unreadableMessage, undefined, [error.message])
            : error
        }
      })
      .then(
        (values) => {
          this._successHandler(values, hook, callback)
          return values[0]
        },
        (error: Error) => {
          this._errorHandler(error, errback)
          throw error
        },
      )
    // An errback or a listener for "error" has handled the failure.
    if (errback || this.hasListeners('error')) result.catch(() => undefined)
    return forwardCancel(pending, result)
  }

  /** Combines `send` and `reportResult`, for operations with one result. */
  protected sendAndReport<ResponseJSON, Result>(
    operation: string,
    content: object,
    read: (response: ResponseJSON) => Result,
    listeners?: Listeners<[Result]>,
  ): CancellablePromise<Result> {
    return this.reportResult(
      this.send<ResponseJSON>(operation, content),
      (response) => [read(response)],
      listeners,
    )
  }
}

/** Calls a listener. If it fails, the result of the operation stays the same. */
export function notify(listener: () => void): void {
  try {
    listener()
  } catch (error) {
    console.error('A listener of a task failed.', error)
  }
}

/** Throws an error if a response, or a required part of it, is missing. */
export function required<T>(value: T): NonNullable<T> {
  if (value == null) throw new ServiceError(unreadableMessage)
  return value
}

function hasJson(value: unknown): value is HasJson {
  return (
    typeof value === 'object' && value !== null && 'toJson' in value && typeof value.toJson === 'function'
  )
}

function toNormalizedJson(value: HasJson): unknown {
  if (value instanceof Geometry) return normalize(value).toJson()
  const { features } = value
  return features
    ? value.toJson(features.map(({ geometry }) => geometry && normalize(geometry)))
    : value.toJson()
}
