import type { IncomingMessage } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import ServiceFault from './ServiceFault'
import type Counts from './stores/Counts'

/** A failure or delay to simulate. Several are applied in the order of the URL. */
type SimulatedFailure = { type: string; value: string }

const day = 24 * 3_600_000

const simulatedFailures = new WeakMap<IncomingMessage, SimulatedFailure[]>()

/** Removes `/switch/<type>` from a URL, if switches are on, and remembers it for the response. */
export function rewriteUrl(request: IncomingMessage, hasSwitches: boolean): string {
  let url = request.url ?? '/'
  const found: SimulatedFailure[] = []
  for (
    let match: RegExpExecArray | null;
    hasSwitches && (match = /^\/switch\/([a-z]+)(?::|%3a)?([^/?]*)(?=[/?]|$)/i.exec(url));
  ) {
    found.push({ type: match[1].toLowerCase(), value: match[2].replace(/%2c/gi, ',') })
    url = url.slice(match[0].length)
    if (!url.startsWith('/')) url = '/' + url
  }
  // Applications look for their portal next to their own page, which is at the root here.
  if (/^\/sharing\//i.test(url)) url = `/portal${url}`
  if (found.length) {
    simulatedFailures.set(request, found)
    // Only uncompressed responses can be cut or replaced.
    delete request.headers['accept-encoding']
  }
  return url
}

/** Simulates failures for URLs below `/switch/`, and for no others. */
export default function registerSwitches(server: FastifyInstance, counts: Counts) {
  const closing = new AbortController()
  server.addHook('preClose', async () => closing.abort())

  server.addHook('onRequest', async (request, reply) => {
    for (const { type, value } of simulatedFailuresOf(request)) {
      if (type === 'late') await delay(request, value)
      else if (type === 'never') {
        reply.hijack()
        const end = () => request.raw.destroy()
        closing.signal.addEventListener('abort', end)
        reply.raw.once('close', () => closing.signal.removeEventListener('abort', end))
        return
      } else if (type === 'error')
        throw new ServiceFault(Number(value) || 500, 'The service failed on demand.')
      else if (type === 'status') {
        const status = Number(value)
        return reply
          .code(status >= 200 && status < 600 ? status : 500)
          .type('text/plain')
          .send(`Status ${value} on demand.`)
      } else if (type === 'html') return reply.type('text/html').send(page)
      else if (type !== 'cut') throw new ServiceFault(400, `There is no switch "${type}".`)
    }
  })

  server.addHook('onSend', async (request, reply, payload) => {
    if (!simulatedFailuresOf(request).some(({ type }) => type === 'cut')) return payload
    const bytes = await bytesOf(payload)
    reply.header('content-length', bytes.length >> 1)
    return bytes.subarray(0, bytes.length >> 1)
  })

  /** Requests are counted for each URL, so "late:900,0" reverses the order of the first two responses. */
  async function delay(request: FastifyRequest, value: string) {
    const delays = value.split(',').map(Number)
    const key = `turn ${value} ${request.url.split('?')[0]}`.slice(0, 1000)
    const count = await counts.add(key, day, Infinity)
    await wait(delays[(count - 1) % delays.length] || 0, undefined, { signal: closing.signal }).catch(
      () => {},
    )
  }
}

/** Nothing is simulated for preflight requests. */
function simulatedFailuresOf(request: FastifyRequest): SimulatedFailure[] {
  return request.method === 'OPTIONS' ? [] : (simulatedFailures.get(request.raw) ?? [])
}

async function bytesOf(payload: unknown): Promise<Buffer> {
  if (payload == null) return Buffer.alloc(0)
  if (typeof payload === 'string') return Buffer.from(payload)
  if (payload instanceof Uint8Array) return Buffer.from(payload)
  const parts: Buffer[] = []
  for await (const part of payload as AsyncIterable<Buffer>) parts.push(Buffer.from(part))
  return Buffer.concat(parts)
}

const page = `<!doctype html>
<html lang="en"><head><title>Service unavailable</title></head>
<body><h1>Service unavailable</h1><p>This server is down for maintenance. Try again later.</p></body></html>`
