import { lookup } from 'node:dns'
import { lookup as lookupAll } from 'node:dns/promises'
import { type IncomingMessage, request as requestPlain } from 'node:http'
import { request as requestSecure } from 'node:https'
import { BlockList, isIP } from 'node:net'
import { networkInterfaces } from 'node:os'
import readURL from '../readURL'
import { viaHeader } from '../requests/relayed'
import ServiceFault from '../ServiceFault'

export interface DataResponse {
  type: string
  data: Buffer
}

export interface RequestOptions {
  /** Whether the server may be on a private network. */
  isTrusted: boolean
  /** The page that requests the data. The server only receives its origin. */
  referer?: string
  signal: AbortSignal
}

/** Milliseconds. */
export const timeout = 30_000
const maxResponseSize = 64 * 1024 * 1024

/** Addresses that can't be reached from the internet. */
const privateAddresses = new BlockList()
for (const [network, length] of [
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
  privateAddresses.addSubnet(network, length)
// Only these IPv6 addresses are public, and some of them lead back to the addresses above.
const publicAddresses = new BlockList()
publicAddresses.addSubnet('2000::', 3, 'ipv6')
privateAddresses.addSubnet('2002::', 16, 'ipv6')
privateAddresses.addSubnet('2001::', 32, 'ipv6')

/** Sends a GET request, or a POST request if there is a form. Resolves to the new URL if the server redirects. */
export default function requestServer(
  url: URL,
  form: URLSearchParams | undefined,
  { isTrusted, referer, signal: cancelSignal }: RequestOptions,
): Promise<DataResponse | string> {
  const host = url.hostname.replace(/^\[|\]$/g, '')
  if (!isTrusted && isIP(host) && isPrivateAddress(host)) throw privateNetworkFault(url)
  const refererUrl = readURL(referer ?? '')
  const send = url.protocol === 'https:' ? requestSecure : requestPlain
  return new Promise((resolve, reject) => {
    const signal = AbortSignal.any([cancelSignal, AbortSignal.timeout(timeout)])
    const fail = (error: Error) =>
      reject(
        error instanceof ServiceFault
          ? error
          : new ServiceFault(
              400,
              signal.aborted ? 'Its server isn’t responding.' : 'Its server can’t be reached.',
            ),
      )
    const request = send(
      url,
      {
        method: form ? 'POST' : 'GET',
        signal,
        headers: {
          ...viaHeader,
          ...(form && { 'content-type': 'application/x-www-form-urlencoded' }),
          // The full URL may contain a token and other private data.
          ...(refererUrl && { referer: `${refererUrl.origin}/` }),
        },
        // Check the address when connecting: the name may lead to another machine the next time.
        lookup: (name, options, done) =>
          lookup(name, { ...options, all: true }, (error, addresses) => {
            const isPrivate =
              !error && !isTrusted && addresses.some(({ address }) => isPrivateAddress(address))
            if (error || isPrivate) return done((error ?? privateNetworkFault(url)) as Error, [])
            if (options.all) done(null, addresses)
            else done(null, addresses[0].address, addresses[0].family)
          }),
      },
      (response) => {
        const { statusCode = 0, headers } = response
        if (statusCode >= 300 && statusCode < 400 && headers.location) {
          response.destroy()
          return resolve(headers.location)
        }
        if (statusCode >= 400) {
          response.destroy()
          return fail(statusFault(statusCode))
        }
        readBody(response).then((data) => resolve({ type: headers['content-type'] ?? '', data }), fail)
      },
    )
    request.on('error', fail)
    request.end(form?.toString())
  })
}

export function parseWebUrl(text: string): URL {
  // URLs in web maps may lack the protocol.
  const url = readURL(text) ?? readURL(`https:${text}`)
  if (!url || !/^https?:$/.test(url.protocol)) throw new ServiceFault(400, 'Its URL isn’t a web URL.')
  url.hash = url.username = url.password = ''
  return url
}

/** The machine's own addresses count as private, even public ones, because a firewall may protect them. */
function isPrivateAddress(address: string): boolean {
  if (isOwnAddress(address)) return true
  if (isIP(address) === 4) return privateAddresses.check(address)
  return !publicAddresses.check(address, 'ipv6') || privateAddresses.check(address, 'ipv6')
}

function isOwnAddress(address: string): boolean {
  return Object.values(networkInterfaces()).some((entries) =>
    entries?.some((entry) => entry.address === address),
  )
}

/** Whether a URL leads to this machine, by any name. */
export async function isThisMachine({ hostname }: URL): Promise<boolean> {
  const addresses = await lookupAll(hostname.replace(/^\[|\]$/g, ''), { all: true }).catch(() => [])
  return addresses.some(({ address }) => isOwnAddress(address))
}

export function statusFault(status: number): ServiceFault {
  return new ServiceFault(400, `Its server returned status ${status}.`)
}

function privateNetworkFault({ host }: URL): ServiceFault {
  return new ServiceFault(403, `${host} is on a private network and isn't listed as trusted in the settings.`)
}

async function readBody(response: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of response) {
    size += chunk.length
    if (size > maxResponseSize) throw new ServiceFault(400, 'Its server returned too much data.')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}
