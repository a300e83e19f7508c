import { isIP } from 'node:net'
import type { FastifyRequest } from 'fastify'

/**
 * Who a request counts for where one visitor must not take what is there for all. A trusted balancer says it in its
 * last entry; whatever stands before that, the visitor may have written.
 */
export default function visitorOf({ ip, ips = [ip] }: Pick<FastifyRequest, 'ip' | 'ips'>): string {
  // No balancer reaches another one by an address that only their own machine knows: there the visitor sits.
  return networkOf(ips.find((address, step) => step > 0 && isOwn(address)) ?? ip)
}

function isOwn(address: string): boolean {
  return /^(127\.|::ffff:127\.|::1$)/i.test(address)
}

/** Whoever has one address of the newer kind has all that begin with the same four numbers. */
function networkOf(text = ''): string {
  // Some balancers add the port.
  const address = text.replace(/^([\d.]+):\d+$/, '$1')
  if (isIP(address) !== 6) return isIP(address) ? address : ''
  const [, older] = /^::ffff:([\d.]+)$/i.exec(address) ?? []
  if (older) return older
  const [head, tail] = address.split('::').map((part) => (part ? part.split(':') : []))
  const left = tail ? new Array(8 - head.length - tail.length).fill('0') : []
  return [...head, ...left, ...(tail ?? [])].slice(0, 4).join(':')
}
