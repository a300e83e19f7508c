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

/** Who hears how an operation ends, besides its caller. */
export interface Listeners<Values extends unknown[]> {
  hook?: string
  callback?: Callback<Values>
  errback?: Errback
}

/** What an operation of a task's own making hands out, as `Promise.withResolvers` gives it. */
export interface Deferred {
  resolve(value: unknown): void
  reject(error: Error): void
}

/** What has its own JSON form; a set of features takes other geometries in the place of its own. */
interface HasJson {
  toJson(geometries?: (Geometry | null)[]): unknown
  features?: { geometry: Geometry | null }[]
}

/** One operation, or several, of a service: parameters in, hooks, callbacks and a promise out. */
export default class Task extends Evented {
  readonly declaredClass: string = 'corvane.tasks.Task'
  url: string
  /** The address apart from its query, whose parameters travel with every request. */
  _url: UrlParts
  /** Whether geometries over the date line are brought into the one world before they are sent. */
  normalization = true

  constructor(url: string) {
    super()
    this.url = url
    this._url = urlToObject(url)
    // Tasks hand it on as it is.
    this._errorHandler = this._errorHandler.bind(this)
  }

  onError(_error: Error): void {}

  override registerConnectEvents(): void {
    this._eventMap = { error: ['error'], ...this._eventMap } satisfies EventMap
    super.registerConnectEvents()
  }

  /** Tells the hook of that name, and with it its event, then the callback; whoever waits gets the first value. */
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
   * A record as the content of a request: what isn't set is left out, what has a JSON form goes as its text, or
   * as a structure with `keepsStructure`; geometries in the one world.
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

  /** Asks for `operation` of the task's service; with `usePost` the parameters travel as a form. */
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

  /** Tells all who listen what `read` makes of an answer; the caller gets the first of the values. */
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
          // A record, but not the one that was asked for.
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
    // Who gave an errback or listens to "error" has dealt with the failure.
    if (errback || this.hasListeners('error')) result.catch(() => undefined)
    return derive(asked, result)
  }

  /** Both together, for operations with one result. */
  protected ask<Answer, Result>(
    operation: string,
    content: object,
    read: (answer: Answer) => Result,
    listeners?: Listeners<[Result]>,
  ): CancellablePromise<Result> {
    return this.tell(this.send<Answer>(operation, content), (answer) => [read(answer)], listeners)
  }
}

/** How an operation ended stays as it is, whoever fails over the news. */
export function inform(listener: () => void): void {
  try {
    listener()
  } catch (error) {
    console.error('A listener of a task failed.', error)
  }
}

/** What a service answers is a record, or isn't what was asked for. */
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
