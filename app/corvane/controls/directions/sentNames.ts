import { waypointName } from './stops'

/** The name of a stop in a request. A number in it distinguishes stops with the same address. */
export interface SentName {
  name: string
  address: string
  key: number
}

export function sentName(address: string, number: number): string {
  return `${address}_${number}`
}

/** The name of a route, made of the addresses of its first and last stop. */
export function routeNameOf(name: string, sent: readonly SentName[], waypointText: string): string {
  const first = sent.find((stop) => name.startsWith(stop.name))
  const last = sent.find((stop) => stop !== first && name.indexOf(stop.name) > 0)
  const parts = [first, last].flatMap((stop) => stop ?? [])
  if (!parts.length) return name
  return parts.map(({ address }) => (address === waypointName ? waypointText : address)).join(' \u2014 ')
}

/** Replaces the request's names in the service's text with addresses. Also returns the last stop that was found. */
export function readable(
  text: string,
  sent: readonly SentName[],
): { text: string; stop: SentName | undefined } {
  let stop: SentName | undefined
  // The name with number 10001 starts like the one with number 1000.
  const longestFirst = sent.toSorted((a, b) => b.name.length - a.name.length)
  const read = longestFirst.reduce((rest, each) => {
    const at = rest.indexOf(each.name)
    if (at < 0) return rest
    stop = each
    return rest.slice(0, at) + each.address + rest.slice(at + each.name.length)
  }, text)
  return { text: read, stop }
}
