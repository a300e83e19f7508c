import type { IncomingMessage } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import ServiceFault from './ServiceFault'
import type Counts from './stores/Counts'

/** A way to disturb a response. Several are applied in the order of the URL. */
type Disturbance = { what: string; value: string }

const day = 24 * 3_600_000

const disturbed = new WeakMap<IncomingMessage, Disturbance[]>()

/** Removes `/switch/<what>` from a URL, if switches are on, and remembers it for the response. */
export function rewriteUrl(request: IncomingMessage, hasSwitches: boolean): string {
  let url = request.url ?? '/'
  const found: Disturbance[] = []
  for (
    let match: RegExpExecArray | null;
    hasSwitches && (match = /^\/switch\/([a-z]+)(?::|%3a)?([^/?]*)(?=[/?]|$)/i.exec(url));
  ) {
    found.push({ what: match[1].toLowerCase(), value: match[2].replace(/%2c/gi, ',') })
    url = url.slice(match[0].length)
    if (!url.startsWith('/')) url = '/' + url
  }
  // Applications look for their portal next to their own page, which is at the root here.
  if (/^\/sharing\//i.test(url)) url = `/portal${url}`
  if (found.length) {
    disturbed.set(request, found)
    // Only uncompressed responses can be cut or replaced.
    delete request.headers['accept-encoding']
  }
  return url
}

/** Disturbs the responses to URLs below `/switch/`, and no others. */
export default function registerSwitches(server: FastifyInstance, counts: Counts) {
  const closing = new AbortController()
  server.addHook('preClose', async () => closing.abort())

  server.addHook('onRequest', async (request, reply) => {
    for (const { what, value } of disturbancesOf(request)) {
      if (what === 'late') await delay(request, value)
      else if (what === 'never') {
        reply.hijack()
        const end = () => request.raw.destroy()
        closing.signal.addEventListener('abort', end)
        reply.raw.once('close', () => closing.signal.removeEventListener('abort', end))
        return
      } else if (what === 'error')
        throw new ServiceFault(Number(value) || 500, 'The service failed on demand.')
      else if (what === 'status') {
        const status = Number(value)
        return reply
          .code(status >= 200 && status < 600 ? status : 500)
          .type('text/plain')
          .send(`Status ${value} on demand.`)
      } else if (what === 'html') return reply.type('text/html').send(page)
      else if (what !== 'cut') throw new ServiceFault(400, `There is no switch "${what}".`)
    }
  })

  server.addHook('onSend', async (request, reply, payload) => {
    if (!disturbancesOf(request).some(({ what }) => what === 'cut')) return payload
    const whole = await bytesOf(payload)
    reply.header('content-length', whole.length >> 1)
    return whole.subarray(0, whole.length >> 1)
  })

  /** Requests are counted for each URL, so "late:900,0" reverses the order of the first two responses. */
  async function delay(request: FastifyRequest, value: string) {
    const times = value.split(',').map(Number)
    const key = `turn ${value} ${request.url.split('?')[0]}`.slice(0, 1000)
    const turn = await counts.add(key, day, Infinity)
    await wait(times[(turn - 1) % times.length] || 0, undefined, { signal: closing.signal }).catch(() => {})
  }
}

/** Preflight requests of browsers are answered as usual. */
function disturbancesOf(request: FastifyRequest): Disturbance[] {
  return request.method === 'OPTIONS' ? [] : (disturbed.get(request.raw) ?? [])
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
