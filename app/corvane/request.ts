import type { Credential } from './IdentityManager'
import type { ResponseFormat } from './io/readResponse'
import ServiceError, { needsToken } from './io/ServiceError'
import { prepare, send } from './io/send'
import kernel from './kernel'
import jsapi from './nls/jsapi'
import { parseUrl } from './urlUtils'

export { type RequestPreCallback, setRequestPreCallback } from './io/send'
export { ServiceError }

/** The options of a request to a service. */
export interface RequestOptions<T = unknown> {
  url: string
  /**
   * Parameters by name. Null and undefined are left out, records are sent as JSON, and lists of simple values are
   * joined with commas.
   */
  content?: Record<string, unknown> | null
  /** The parameters in `content` that come from a configured URL. They are never sent in a form. */
  urlQuery?: Record<string, string> | null
  /** Files and fields to post unchanged. */
  form?: HTMLFormElement | FormData | null
  /** How to read the response. JSON by default. */
  handleAs?: ResponseFormat
  /** Some callers still specify this for JSONP. It is ignored, because all requests use CORS now. */
  callbackParamName?: string
  /** Milliseconds. By default, `config.defaults.io.timeout`. */
  timeout?: number
  /** By default GET, or POST if `content` is long. Requests that change something have to specify POST. */
  method?: 'GET' | 'POST'
  usePost?: boolean
  /** False never uses a proxy. True uses the general one even if no rule requires it. */
  useProxy?: boolean
  withCredentials?: boolean
  headers?: Record<string, string>
  signal?: AbortSignal
  /** For a short request that has to arrive even if the page closes in the meantime. */
  keepalive?: boolean
  /**
   * The request stores something in the name of the current user. If a sign-in is needed, no other user is accepted.
   */
  requiresSameUser?: boolean
  /** Don't ask the user to sign in for this request. */
  disableIdentityLookup?: boolean
  load?: (response: T) => void
  error?: (error: Error) => void
}

export interface CancellablePromise<T> extends Promise<T> {
  cancel(reason?: Error): void
}

/** `overrides` can contain further options, which override the first ones. */
export default function request<T = unknown>(
  options: RequestOptions<T>,
  overrides?: Partial<RequestOptions<T>>,
): CancellablePromise<T> {
  const merged = { ...options, ...overrides }
  const controller = new AbortController()
  const signal = merged.signal ? AbortSignal.any([merged.signal, controller.signal]) : controller.signal
  const response = sendWithToken(merged, signal).then(
    (value) => {
      runCallback(merged.load, value)
      return value
    },
    (error) => {
      // Servers use a technical message if no one is signed in.
      if (error instanceof ServiceError && error.code === 499)
        error.message = jsapi.identity.explanation.replace('${host}', parseUrl(merged.url)?.host ?? '')
      runCallback(merged.error, error)
      throw error
    },
  )
  // A caller with an error callback doesn't have to handle the rejection, too.
  if (merged.error) response.catch(() => undefined)
  return Object.assign(response, {
    cancel: (reason?: Error) =>
      controller.abort(reason ?? new DOMException('The request was canceled.', 'AbortError')),
  })
}

async function sendWithToken<T>(rawOptions: RequestOptions<T>, signal: AbortSignal): Promise<T> {
  const options = prepare(rawOptions)
  const credential = kernel.id.findCredential(options.url)
  const token = options.content?.['token'] ?? new URLSearchParams(options.url.split('?')[1]).get('token')
  // Callers that add their own token are responsible for it, and requests for a token need none.
  if ((token && token !== credential?.token) || /\/generateToken\b/i.test(options.url))
    return send(options, signal)
  const failedToken = credential?.token
  try {
    return await send(withToken(options, credential), signal)
  } catch (error) {
    if (!needsToken(error) || signal.aborted) throw error
    const renewed = await kernel.id._replaceCredential(options.url, {
      failedToken,
      isSilent: options.disableIdentityLookup,
      signal,
    })
    if (!renewed && !credential) throw error
    if (options.requiresSameUser && credential?.userId && renewed?.userId !== credential.userId) throw error
    // Servers reject expired tokens even for public data, so try without one.
    if (!renewed) credential?.destroy()
    return send(replaceToken(withToken(options, renewed), failedToken, renewed?.token), signal)
  }
}

/** Replaces the token in parameters, too. Print services, for example, read layers with the tokens listed there. */
function replaceToken<T>(options: RequestOptions<T>, oldToken?: string, token = ''): RequestOptions<T> {
  if (!oldToken) return options
  const content = Object.entries(options.content ?? {}).map(([name, value]) => [
    name,
    typeof value === 'string' ? value.replaceAll(oldToken, () => token) : value,
  ])
  return { ...options, content: Object.fromEntries(content) }
}

function withToken<T>(options: RequestOptions<T>, credential?: Credential | null): RequestOptions<T> {
  const { token, ...content } = options.content ?? {}
  if (!credential) return token ? { ...options, content } : options
  return { ...options, url: credential.secure(options.url), content: { ...content, token: credential.token } }
}

function runCallback<V>(callback: ((value: V) => void) | undefined, value: V): void {
  try {
    callback?.(value)
  } catch (error) {
    console.error('The callback of a request failed.', error)
  }
}
