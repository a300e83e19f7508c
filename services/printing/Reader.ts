import type { AddressInfo } from 'node:net'
import isSameOperation from '../../rules/moves/isSameOperation'
import type { Run } from '../processing/Task'
import readURL from '../readURL'
import { viaHeader } from '../requests/relayed'
import ServiceFault from '../ServiceFault'
import ResponseReader, { type Parameters } from './ResponseReader'
import requestServer, {
  type DataResponse,
  isThisMachine,
  parseWebUrl,
  statusFault,
  timeout,
} from './requestServer'

const maxUrlLength = 2000
const maxRequests = 2000
/** The limit for all responses for one print together, in bytes. */
const maxPrintSize = 512 * 1024 * 1024
const maxRedirects = 3

/** The request that the data is for. */
type RequestContext = Pick<Run, 'context' | 'origin' | 'referer' | 'remoteAddress' | 'server' | 'signal'>

/**
 * Reads what a map's layers refer to. Users mustn't reach anything through this server that only this server can reach.
 * So it only sends requests to trusted servers, public servers, and its own services without special rights.
 */
export default class Reader extends ResponseReader {
  #requestCount = 0
  #totalSize = 0

  constructor(private requestContext: RequestContext) {
    super(requestContext.origin)
  }

  async read(requestedUrl: string, parameters: Parameters = {}): Promise<DataResponse> {
    this.requestContext.signal.throwIfAborted()
    if (++this.#requestCount > maxRequests) throw new ServiceFault(400, 'The map has too much data to print.')
    const url = parseWebUrl(requestedUrl)
    const form = new URLSearchParams()
    for (const [name, value] of Object.entries(parameters)) {
      if (value === undefined) continue
      form.set(name, String(value))
      url.searchParams.delete(name)
    }
    // The URLs in a map can't be trusted. Only our own parameters are posted, never those in the URL. Nothing is posted
    // if a "?" or "#" comes before the operation's name, because the request would reach another operation.
    const isLong = form.toString().length > maxUrlLength && !/[?#].*\/[\w%.-]+$/s.test(requestedUrl)
    if (!isLong) appendParameters(url, form)
    const response = await this.#request(url, isLong ? form : undefined)
    this.#totalSize += response.data.length
    if (this.#totalSize > maxPrintSize) throw new ServiceFault(400, 'The map has too much data to print.')
    return response
  }

  /** Whether a URL leads to these services by another name of this machine. */
  async #isAlias(url: URL): Promise<boolean> {
    const { origin, server } = this.requestContext
    const { port } = (server.server.address() ?? {}) as Partial<AddressInfo>
    const isServed = url.protocol === 'http:' && Number(url.port || 80) === port
    return (isServed || url.host === new URL(origin).host) && isThisMachine(url)
  }

  async #requestLocally(url: URL, form?: URLSearchParams): Promise<DataResponse | string> {
    const { origin, referer, remoteAddress, server } = this.requestContext
    if (form) appendParameters(url, form)
    const injected = server.inject({
      url: url.pathname + url.search,
      remoteAddress,
      headers: { ...viaHeader, host: new URL(origin).host, ...(referer && { referer }) },
    })
    const { headers, rawPayload: data, statusCode } = await withTimeout(injected, this.requestContext.signal)
    if (statusCode >= 400) throw statusFault(statusCode)
    if (headers.location) return String(headers.location)
    return { type: String(headers['content-type']), data }
  }

  async #request(url: URL, form?: URLSearchParams): Promise<DataResponse> {
    const { context, origin, referer, signal } = this.requestContext
    let [currentUrl, postedForm] = [url, form]
    for (let redirects = 0; redirects <= maxRedirects; redirects++) {
      const isTrusted = context.settings.trustedOrigins.includes(currentUrl.origin)
      const isLocal = currentUrl.origin === origin || (!isTrusted && (await this.#isAlias(currentUrl)))
      const response = isLocal
        ? await this.#requestLocally(currentUrl, postedForm)
        : await requestServer(currentUrl, postedForm, { isTrusted, referer, signal })
      if (typeof response !== 'string') return response
      const redirectUrl = parseWebUrl(readURL(response, currentUrl)?.href ?? response)
      // Don't pass one server's token on to another.
      if (redirectUrl.origin !== currentUrl.origin && !isHttpsUpgrade(currentUrl, redirectUrl)) {
        redirectUrl.searchParams.delete('token')
        postedForm?.delete('token')
      }
      if (!isSameOperation(currentUrl, redirectUrl)) postedForm = undefined
      currentUrl = redirectUrl
    }
    throw new ServiceFault(400, 'Its server redirected too many times.')
  }
}

function appendParameters(url: URL, form: URLSearchParams) {
  for (const [name, value] of form) url.searchParams.append(name, value)
}

/** Whether a redirect leads from HTTP to HTTPS on the same server. */
function isHttpsUpgrade(from: URL, to: URL): boolean {
  const isSafer = from.protocol === 'http:' && to.protocol === 'https:'
  return isSafer && from.hostname === to.hostname && !from.port && !to.port
}

/** Rejects if the response doesn't arrive in time, or when the request is canceled. */
async function withTimeout<T>(response: PromiseLike<T>, cancelSignal: AbortSignal): Promise<T> {
  const signal = AbortSignal.any([cancelSignal, AbortSignal.timeout(timeout)])
  return new Promise<T>((resolve, reject) => {
    signal.addEventListener('abort', () =>
      reject(
        cancelSignal.aborted ? cancelSignal.reason : new ServiceFault(400, 'Its server isn’t responding.'),
      ),
    )
    response.then(resolve, reject)
  })
}
