import { waypointName } from './stops'

/** A stop as one request names it: the number keeps two of the same address apart. */
export interface SentName {
  name: string
  address: string
  key: number
}

export function sentName(address: string, number: number): string {
  return `${address}_${number}`
}

/** What the service made of the names of the first and the last stop, as people know them. */
export function routeNameOf(name: string, sent: readonly SentName[], waypointText: string): string {
  const first = sent.find((stop) => name.startsWith(stop.name))
  const last = sent.find((stop) => stop !== first && name.indexOf(stop.name) > 0)
  const parts = [first, last].flatMap((stop) => stop ?? [])
  if (!parts.length) return name
  return parts.map(({ address }) => (address === waypointName ? waypointText : address)).join(' \u2014 ')
}

/** A text of the service with addresses in the place of what was sent, and the last stop that it names. */
export function readable(
  text: string,
  sent: readonly SentName[],
): { text: string; stop: SentName | undefined } {
  let stop: SentName | undefined
  // Number 10001 begins like number 1000.
  const longestFirst = sent.toSorted((a, b) => b.name.length - a.name.length)
  const read = longestFirst.reduce((rest, each) => {
    const at = rest.indexOf(each.name)
    if (at < 0) return rest
    stop = each
    return rest.slice(0, at) + each.address + rest.slice(at + each.name.length)
  }, text)
  return { text: read, stop }
}
