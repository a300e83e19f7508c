import { waypointName } from './stops'

/** A stop in a request. The number in its name distinguishes stops with the same address. */
export interface SentStop {
  name: string
  address: string
  key: number
}

export function createStopName(address: string, number: number): string {
  return `${address}_${number}`
}

/** The name of a route, made of the addresses of its first and last stop. */
export function formatRouteName(name: string, sentStops: readonly SentStop[], waypointText: string): string {
  const first = sentStops.find((stop) => name.startsWith(stop.name))
  const last = sentStops.find((stop) => stop !== first && name.indexOf(stop.name) > 0)
  const parts = [first, last].flatMap((stop) => stop ?? [])
  if (!parts.length) return name
  return parts.map(({ address }) => (address === waypointName ? waypointText : address)).join(' \u2014 ')
}

/** Replaces the request's names in the service's text with addresses. Also returns the last stop that was found. */
export function replaceStopNames(
  text: string,
  sentStops: readonly SentStop[],
): { text: string; stop: SentStop | undefined } {
  let stop: SentStop | undefined
  // The name with number 10001 starts like the one with number 1000.
  const longestFirst = sentStops.toSorted((a, b) => b.name.length - a.name.length)
  const replaced = longestFirst.reduce((rest, sentStop) => {
    const index = rest.indexOf(sentStop.name)
    if (index < 0) return rest
    stop = sentStop
    return rest.slice(0, index) + sentStop.address + rest.slice(index + sentStop.name.length)
  }, text)
  return { text: replaced, stop }
}
