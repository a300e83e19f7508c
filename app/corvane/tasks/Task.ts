import type { Deferred } from '../deferredUtils'
import { derive } from '../deferredUtils'
import Evented, { type EventMap } from '../Evented'
import type Geometry from '../geometry/Geometry'
import { unreadable } from '../io/answer'
import { plain } from '../io/parameters'
import request, { type CancellablePromise, ServiceError } from '../request'
import { type UrlParts, urlToObject } from '../urlUtils'

export type Callback<Values extends unknown[]> = ((...values: Values) => void) | null
export type Errback = ((error: Error) => void) | null

/** By member path, what the date-line wrapper made of the geometries found there. */
export type NormalizedMembers = Record<string, Geometry | (Geometry | null)[] | null>

/** What has its own JSON form, given other geometries in the place of its own where it takes them. */
interface HasJson {
  toJson(normalized?: unknown): unknown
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
    // Tasks call them detached.
    this._successHandler = this._successHandler.bind(this)
    this._errorHandler = this._errorHandler.bind(this)
  }

  onError(_error: Error): void {}

  override registerConnectEvents(): void {
    this._eventMap = { error: ['error'], ...this._eventMap } satisfies EventMap
    super.registerConnectEvents()
  }

  /** Tells the hook of that name, then the callback, then the waiting caller, who gets the first value. */
  _successHandler(
    values: unknown[],
    hook?: string | null,
    callback?: ((...values: never[]) => void) | null,
    deferred?: Pick<Deferred<never>, 'resolve'> | null,
  ): void {
    if (hook) (this as unknown as Record<string, (...args: unknown[]) => void>)[hook]?.(...values)
    callback?.(...(values as never[]))
    deferred?.resolve(values[0] as never)
  }

  _errorHandler(error: Error, errback?: Errback, deferred?: Pick<Deferred<never>, 'reject'> | null): void {
    this.onError(error)
    errback?.(error)
    deferred?.reject(error)
  }

  /**
   * A record as the content of a request: what isn't set is left out, what has a JSON form goes as its text, or
   * as a structure with `keepsStructure`.
   */
  _encode(
    record: object,
    keepsStructure = false,
    normalized?: NormalizedMembers | null,
  ): Record<string, unknown> {
    const content: Record<string, unknown> = {}
    for (const [name, value] of Object.entries(record)) {
      if (value == null || typeof value === 'function') continue
      const json = hasJson(value)
        ? jsonOf(value, normalized?.[name] ?? normalized?.[`${name}.features`])
        : undefined
      if (json === undefined) content[name] = value
      else content[name] = keepsStructure ? plain(json) : JSON.stringify(plain(json))
    }
    return content
  }

  /** Asks for `operation` of the task's service; hook, callback and caller get what `read` makes of the answer. */
  protected ask<Answer, Result>(
    operation: string,
    content: object,
    read: (answer: Answer) => Result,
    { hook, callback, errback }: { hook?: string; callback?: Callback<[Result]>; errback?: Errback } = {},
  ): CancellablePromise<Result> {
    const asked = request<Answer>({
      url: this._url.path + operation,
      content: { ...this._url.query, f: 'json', ...content },
      handleAs: 'json',
      callbackParamName: 'callback',
    })
    const result = asked
      .then((answer) => read(known(answer)))
      .then(
        (value) => {
          this._successHandler([value], hook, callback)
          return value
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

/** A geometry is replaced by its normalised form, a set of features gets theirs. */
function jsonOf(value: HasJson, normalized: NormalizedMembers[string] | undefined): unknown {
  if (!normalized) return value.toJson()
  return Array.isArray(normalized) ? value.toJson(normalized) : normalized.toJson()
}
