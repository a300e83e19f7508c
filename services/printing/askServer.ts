import { lookup } from 'node:dns'
import { lookup as lookupAll } from 'node:dns/promises'
import { type IncomingMessage, request as requestPlain } from 'node:http'
import { request as requestSecure } from 'node:https'
import { BlockList, isIP } from 'node:net'
import { networkInterfaces } from 'node:os'
import readURL from '../readURL'
import { relayed } from '../requests/relayed'
import ServiceFault from '../ServiceFault'

export interface Answer {
  type: string
  data: Buffer
}

export interface Asker {
  /** Whether the server may be on a private network. */
  isTrusted: boolean
  /** The page that requests the data. The server only receives its origin. */
  referer?: string
  signal: AbortSignal
}

/** Milliseconds. */
export const patience = 30_000
const largestAnswer = 64 * 1024 * 1024

/** Addresses that can't be reached from the internet. */
const inner = new BlockList()
for (const [net, length] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['224.0.0.0', 3],
] as const)
  inner.addSubnet(net, length)
// Only these IPv6 addresses are public, and some of them lead back to the addresses above.
const outer = new BlockList()
outer.addSubnet('2000::', 3, 'ipv6')
inner.addSubnet('2002::', 16, 'ipv6')
inner.addSubnet('2001::', 32, 'ipv6')

/** Sends a GET request, or a POST request if there is a form. Resolves to the new URL if the server redirects. */
export default function askServer(
  url: URL,
  form: URLSearchParams | undefined,
  { isTrusted, referer, signal: stop }: Asker,
): Promise<Answer | string> {
  const host = url.hostname.replace(/^\[|\]$/g, '')
  if (!isTrusted && isIP(host) && isInner(host)) throw closed(url)
  const page = readURL(referer ?? '')
  const ask = url.protocol === 'https:' ? requestSecure : requestPlain
  return new Promise((resolve, reject) => {
    const signal = AbortSignal.any([stop, AbortSignal.timeout(patience)])
    const fail = (error: Error) =>
      reject(
        error instanceof ServiceFault
          ? error
          : new ServiceFault(
              400,
              signal.aborted ? 'Its server isn’t responding.' : 'Its server can’t be reached.',
            ),
      )
    const request = ask(
      url,
      {
        method: form ? 'POST' : 'GET',
        signal,
        headers: {
          ...relayed,
          ...(form && { 'content-type': 'application/x-www-form-urlencoded' }),
          // The full URL may contain a token and other private data.
          ...(page && { referer: `${page.origin}/` }),
        },
        // Check the address when connecting: the name may lead to another machine the next time.
        lookup: (name, options, done) =>
          lookup(name, { ...options, all: true }, (error, found) => {
            const isClosed = !error && !isTrusted && found.some(({ address }) => isInner(address))
            if (error || isClosed) return done((error ?? closed(url)) as Error, [])
            if (options.all) done(null, found)
            else done(null, found[0].address, found[0].family)
          }),
      },
      (answer) => {
        const { statusCode = 0, headers } = answer
        if (statusCode >= 300 && statusCode < 400 && headers.location) {
          answer.destroy()
          return resolve(headers.location)
        }
        if (statusCode >= 400) {
          answer.destroy()
          return fail(refused(statusCode))
        }
        collect(answer).then((data) => resolve({ type: headers['content-type'] ?? '', data }), fail)
      },
    )
    request.on('error', fail)
    request.end(form?.toString())
  })
}

export function addressOf(text: string): URL {
  // URLs in web maps may lack the protocol.
  const url = readURL(text) ?? readURL(`https:${text}`)
  if (!url || !/^https?:$/.test(url.protocol)) throw new ServiceFault(400, 'Its address isn’t a web address.')
  url.hash = url.username = url.password = ''
  return url
}

/** The machine's own addresses count as private, even public ones, because a firewall may protect them. */
function isInner(address: string): boolean {
  if (isOwn(address)) return true
  if (isIP(address) === 4) return inner.check(address)
  return !outer.check(address, 'ipv6') || inner.check(address, 'ipv6')
}

function isOwn(address: string): boolean {
  return Object.values(networkInterfaces()).some((known) => known?.some((one) => one.address === address))
}

/** Whether a URL leads to this machine, by any name. */
export async function leadsHere({ hostname }: URL): Promise<boolean> {
  const found = await lookupAll(hostname.replace(/^\[|\]$/g, ''), { all: true }).catch(() => [])
  return found.some(({ address }) => isOwn(address))
}

export function refused(status: number): ServiceFault {
  return new ServiceFault(400, `Its server returned status ${status}.`)
}

function closed({ host }: URL): ServiceFault {
  return new ServiceFault(403, `${host} is on a private network and isn't listed as trusted in the settings.`)
}

async function collect(answer: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of answer) {
    size += chunk.length
    if (size > largestAnswer) throw new ServiceFault(400, 'Its server returned too much data.')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}
