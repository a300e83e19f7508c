import type { AddressInfo } from 'node:net'
import isSameOperation from '../../rules/moves/isSameOperation'
import type { Run } from '../processing/Task'
import readURL from '../readURL'
import { relayed } from '../requests/relayed'
import ServiceFault from '../ServiceFault'
import AnswerReader, { type Parameters } from './AnswerReader'
import askServer, { type Answer, addressOf, leadsHere, patience, refused } from './askServer'

const longestAddress = 2000
const mostRequests = 2000
/** The limit for all responses for one print together, in bytes. */
const largestPrint = 512 * 1024 * 1024
const mostMoves = 3

/** The request that the data is for. */
type Asked = Pick<Run, 'context' | 'origin' | 'referer' | 'remoteAddress' | 'server' | 'signal'>

/**
 * Reads what a map's layers refer to. Users mustn't reach anything through this server that only this server can reach.
 * So it only sends requests to trusted servers, public servers, and its own services without special rights.
 */
export default class Reader extends AnswerReader {
  #requests = 0
  #size = 0

  constructor(private run: Asked) {
    super(run.origin)
  }

  async read(address: string, parameters: Parameters = {}): Promise<Answer> {
    this.run.signal.throwIfAborted()
    if (++this.#requests > mostRequests) throw new ServiceFault(400, 'The map has too much data to print.')
    const url = addressOf(address)
    const form = new URLSearchParams()
    for (const [name, value] of Object.entries(parameters)) {
      if (value === undefined) continue
      form.set(name, String(value))
      url.searchParams.delete(name)
    }
    // The URLs in a map can't be trusted. Only our own parameters are posted, never those in the URL. Nothing is posted
    // if a "?" or "#" comes before the operation's name, because the request would reach another operation.
    const isLong = form.toString().length > longestAddress && !/[?#].*\/[\w%.-]+$/s.test(address)
    if (!isLong) append(url, form)
    const answer = await this.#ask(url, isLong ? form : undefined)
    this.#size += answer.data.length
    if (this.#size > largestPrint) throw new ServiceFault(400, 'The map has too much data to print.')
    return answer
  }

  /** Whether a URL leads to these services by another name of this machine. */
  async #isAlias(url: URL): Promise<boolean> {
    const { origin, server } = this.run
    const { port } = (server.server.address() ?? {}) as Partial<AddressInfo>
    const isServed = url.protocol === 'http:' && Number(url.port || 80) === port
    return (isServed || url.host === new URL(origin).host) && leadsHere(url)
  }

  async #own(url: URL, form?: URLSearchParams): Promise<Answer | string> {
    const { origin, referer, remoteAddress, server } = this.run
    if (form) append(url, form)
    const asked = server.inject({
      url: url.pathname + url.search,
      remoteAddress,
      headers: { ...relayed, host: new URL(origin).host, ...(referer && { referer }) },
    })
    const { headers, rawPayload: data, statusCode } = await within(asked, this.run.signal)
    if (statusCode >= 400) throw refused(statusCode)
    if (headers.location) return String(headers.location)
    return { type: String(headers['content-type']), data }
  }

  async #ask(url: URL, form?: URLSearchParams): Promise<Answer> {
    const { context, origin, referer, signal } = this.run
    let [next, posted] = [url, form]
    for (let moves = 0; moves <= mostMoves; moves++) {
      const isTrusted = context.settings.trustedOrigins.includes(next.origin)
      const isOwn = next.origin === origin || (!isTrusted && (await this.#isAlias(next)))
      const answer = isOwn
        ? await this.#own(next, posted)
        : await askServer(next, posted, { isTrusted, referer, signal })
      if (typeof answer !== 'string') return answer
      const moved = addressOf(readURL(answer, next)?.href ?? answer)
      // Don't pass one server's token on to another.
      if (moved.origin !== next.origin && !isSecured(next, moved)) {
        moved.searchParams.delete('token')
        posted?.delete('token')
      }
      if (!isSameOperation(next, moved)) posted = undefined
      next = moved
    }
    throw new ServiceFault(400, 'Its server redirected too many times.')
  }
}

function append(url: URL, form: URLSearchParams) {
  for (const [name, value] of form) url.searchParams.append(name, value)
}

/** Whether a redirect leads from HTTP to HTTPS on the same server. */
function isSecured(from: URL, to: URL): boolean {
  const isSafer = from.protocol === 'http:' && to.protocol === 'https:'
  return isSafer && from.hostname === to.hostname && !from.port && !to.port
}

/** Rejects if the response doesn't arrive in time, or when the request is canceled. */
async function within<T>(answer: PromiseLike<T>, stop: AbortSignal): Promise<T> {
  const signal = AbortSignal.any([stop, AbortSignal.timeout(patience)])
  return new Promise<T>((resolve, reject) => {
    signal.addEventListener('abort', () =>
      reject(stop.aborted ? stop.reason : new ServiceFault(400, 'Its server isn’t responding.')),
    )
    answer.then(resolve, reject)
  })
}
