import type { Credential } from './IdentityManager'
import type { AnswerKind } from './io/answer'
import ServiceError, { needsToken } from './io/ServiceError'
import { prepare, send } from './io/send'
import kernel from './kernel'
import jsapi from './nls/jsapi'
import { absolute } from './urlUtils'

export { type RequestPreCallback, setRequestPreCallback } from './io/send'
export { ServiceError }

/** One request to a service: parameters, time-out, cancel, proxy rules, tokens. */
export interface RequestOptions<T = unknown> {
  url: string
  /**
   * Parameters by name; those that are null or undefined are left out, records go as their JSON text, lists of
   * plain values joined by commas.
   */
  content?: Record<string, unknown> | null
  /** What of `content` came with a configured address: it never travels in a form. */
  addressQuery?: Record<string, string> | null
  /** Files and fields to post as they are. */
  form?: HTMLFormElement | FormData | null
  /** Without it the answer is read as JSON. */
  handleAs?: AnswerKind
  /** Named by callers of script requests; every request is a plain one with CORS now. */
  callbackParamName?: string
  /** Milliseconds; without it `io.timeout` of the defaults. */
  timeout?: number
  /** Without it GET, or POST for a long `content`. What changes something names POST. */
  method?: 'GET' | 'POST'
  usePost?: boolean
  /** False: never; true: through the general proxy even when no rule asks for it. */
  useProxy?: boolean
  withCredentials?: boolean
  headers?: Record<string, string>
  signal?: AbortSignal
  /** A short one that arrives even if the page is closed meanwhile. */
  keepalive?: boolean
  /** It is stored under the name of whoever is signed in now: no other will do, should they be asked to sign in. */
  isSigned?: boolean
  /** The user isn't asked to sign in for this one. */
  disableIdentityLookup?: boolean
  load?: (answer: T) => void
  error?: (error: Error) => void
}

export interface CancellablePromise<T> extends Promise<T> {
  cancel(reason?: Error): void
}

/** Options may also come in a second record, whose entries win. */
export default function request<T = unknown>(
  options: RequestOptions<T>,
  more?: Partial<RequestOptions<T>>,
): CancellablePromise<T> {
  const all = { ...options, ...more }
  const stop = new AbortController()
  const signal = all.signal ? AbortSignal.any([all.signal, stop.signal]) : stop.signal
  const answer = ask(all, signal).then(
    (value) => {
      callBack(all.load, value)
      return value
    },
    (error) => {
      // Servers say in a word of their own that nobody has signed in.
      if (error instanceof ServiceError && error.code === 499)
        error.message = jsapi.identity.explanation.replace('${host}', absolute(all.url)?.host ?? '')
      callBack(all.error, error)
      throw error
    },
  )
  // Who gave an error callback has dealt with the failure.
  if (all.error) answer.catch(() => undefined)
  return Object.assign(answer, {
    cancel: (reason?: Error) =>
      stop.abort(reason ?? new DOMException('The request was canceled.', 'AbortError')),
  })
}

async function ask<T>(given: RequestOptions<T>, signal: AbortSignal): Promise<T> {
  const options = prepare(given)
  const credential = kernel.id.findCredential(options.url)
  const token = options.content?.['token'] ?? new URLSearchParams(options.url.split('?')[1]).get('token')
  // A token that the caller brought itself is the caller's business, and asking for one needs none.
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
    if (options.isSigned && credential?.userId && renewed?.userId !== credential.userId) throw error
    // What everybody may see is refused to those who come with a token that has run out.
    if (!renewed) credential?.destroy()
    return send(replaceToken(withToken(options, renewed), failedToken, renewed?.token), signal)
  }
}

/** The same token stands in what others are to read for the server, such as the layers of a print. */
function replaceToken<T>(options: RequestOptions<T>, old?: string, token = ''): RequestOptions<T> {
  if (!old) return options
  const content = Object.entries(options.content ?? {}).map(([name, value]) => [
    name,
    typeof value === 'string' ? value.replaceAll(old, () => token) : value,
  ])
  return { ...options, content: Object.fromEntries(content) }
}

function withToken<T>(options: RequestOptions<T>, credential?: Credential | null): RequestOptions<T> {
  const { token, ...content } = options.content ?? {}
  if (!credential) return token ? { ...options, content } : options
  return { ...options, url: credential.secure(options.url), content: { ...content, token: credential.token } }
}

function callBack<V>(callback: ((value: V) => void) | undefined, value: V): void {
  try {
    callback?.(value)
  } catch (error) {
    console.error('The callback of a request failed.', error)
  }
}
