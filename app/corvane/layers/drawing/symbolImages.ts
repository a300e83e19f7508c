import Retry from '../Retry'

interface Entry {
  image: HTMLImageElement
  ready: boolean
  callbacks: Set<() => void>
}

/** Milliseconds. Some images no longer exist, so they are requested less and less often. */
const retryDelays = { first: 4000, max: 600_000 }
const entries = new Map<string, Entry>()

/**
 * A symbol's image, which is requested only once, unless that fails. Returns null until it has loaded, and then calls
 * `whenReady`.
 */
export function getSymbolImage(url: string, whenReady: () => void): HTMLImageElement | null {
  let entry = entries.get(url)
  if (!entry) {
    const newEntry: Entry = { image: new Image(), ready: false, callbacks: new Set() }
    const retry = new Retry(() => (newEntry.image.src = url), retryDelays)
    newEntry.image.onload = () => {
      newEntry.ready = true
      for (const callback of newEntry.callbacks) callback()
      newEntry.callbacks.clear()
    }
    newEntry.image.onerror = () => {
      console.warn(`A symbol's image can't be loaded: ${url.slice(0, 200)}`)
      retry.schedule()
    }
    newEntry.image.src = url
    entries.set(url, (entry = newEntry))
  }
  if (entry.ready) return entry.image
  entry.callbacks.add(whenReady)
  return null
}
