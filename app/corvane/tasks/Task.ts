import { derive } from '../deferredUtils'
import Evented, { type EventMap } from '../Evented'
import Geometry from '../geometry/Geometry'
import { normalize } from '../geometry/normalizeUtils'
import { unreadable } from '../io/answer'
import { plain } from '../io/parameters'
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
      inform(() => (this as unknown as Record<string, (...args: unknown[]) => void>)[hook]?.(...values))
    inform(() => callback?.(...values))
    deferred?.resolve(values[0])
  }

  _errorHandler(error: Error, errback?: Errback, deferred?: Deferred | null): void {
    inform(() => this.onError(error))
    inform(() => errback?.(error))
    deferred?.reject(error)
  }

  /**
   * Encodes a record for a request, without properties that aren't set. Objects with a JSON format become JSON text, or
   * structures with `keepsStructure`. Geometries are normalized.
   */
  _encode(record: object, keepsStructure = false): Record<string, unknown> {
    const content: Record<string, unknown> = {}
    for (const [name, value] of Object.entries(record)) {
      if (value == null || typeof value === 'function') continue
      if (!hasJson(value)) content[name] = value
      else {
        const json = plain(this.normalization ? normalizedJson(value) : value.toJson())
        content[name] = keepsStructure ? json : JSON.stringify(json)
      }
    }
    return content
  }

  /** Requests `operation` from the task's service. With `usePost`, the parameters are sent as a form. */
  protected send<Answer>(
    operation: string,
    content: object = {},
    { usePost }: { usePost?: boolean } = {},
  ): CancellablePromise<Answer> {
    return request<Answer>({
      url: this._url.path + operation,
      content: { ...this._url.query, f: 'json', ...content },
      addressQuery: this._url.query,
      usePost,
    })
  }

  /** Reports what `read` returns for a response to all listeners. The caller gets the first value. */
  protected tell<Answer, Values extends [unknown, ...unknown[]]>(
    asked: CancellablePromise<Answer>,
    read: (answer: NonNullable<Answer>) => Values | Promise<Values>,
    listeners: Listeners<Values> = {},
  ): CancellablePromise<Values[0]> {
    const { hook, callback, errback } = listeners
    const result = asked
      .then(async (answer) => {
        try {
          return await read(known(answer))
        } catch (error) {
          // The response is a record, but not the expected one.
          throw error instanceof TypeError ? new ServiceError(unreadable, undefined, [error.message]) : error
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
    return derive(asked, result)
  }

  /** Combines `send` and `tell`, for operations with one result. */
  protected ask<Answer, Result>(
    operation: string,
    content: object,
    read: (answer: Answer) => Result,
    listeners?: Listeners<[Result]>,
  ): CancellablePromise<Result> {
    return this.tell(this.send<Answer>(operation, content), (answer) => [read(answer)], listeners)
  }
}

/** Calls a listener. If it fails, the result of the operation stays the same. */
export function inform(listener: () => void): void {
  try {
    listener()
  } catch (error) {
    console.error('A listener of a task failed.', error)
  }
}

/** Throws an error if a response, or a required part of it, is missing. */
export function known<T>(answer: T): NonNullable<T> {
  if (answer == null) throw new ServiceError(unreadable)
  return answer
}

function hasJson(value: unknown): value is HasJson {
  return (
    typeof value === 'object' && value !== null && 'toJson' in value && typeof value.toJson === 'function'
  )
}

function normalizedJson(value: HasJson): unknown {
  if (value instanceof Geometry) return normalize(value).toJson()
  const { features } = value
  return features
    ? value.toJson(features.map(({ geometry }) => geometry && normalize(geometry)))
    : value.toJson()
}
