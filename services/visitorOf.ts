import { isIP } from 'node:net'
import type { FastifyRequest } from 'fastify'

/**
 * The visitor whose limits a request counts toward. A trusted load balancer adds the visitor's address as the last
 * entry of `X-Forwarded-For`. The visitor may have made up the entries before it.
 */
export default function visitorOf({ ip, ips = [ip] }: Pick<FastifyRequest, 'ip' | 'ips'>): string {
  // Load balancers never reach each other by a loopback address, so this is a visitor on their own machine.
  return networkOf(ips.find((address, index) => index > 0 && isLoopback(address)) ?? ip)
}

function isLoopback(address: string): boolean {
  return /^(127\.|::ffff:127\.|::1$)/i.test(address)
}

/** Someone with one IPv6 address has all that start with the same four groups, so these count as one visitor. */
function networkOf(text = ''): string {
  // Some load balancers add the port.
  const address = text.replace(/^([\d.]+):\d+$/, '$1')
  if (isIP(address) !== 6) return isIP(address) ? address : ''
  const [, ipv4] = /^::ffff:([\d.]+)$/i.exec(address) ?? []
  if (ipv4) return ipv4
  const [head, tail] = address.split('::').map((part) => (part ? part.split(':') : []))
  const zeros = tail ? new Array(8 - head.length - tail.length).fill('0') : []
  return [...head, ...zeros, ...(tail ?? [])].slice(0, 4).join(':')
}
