interface Entry {
  image: HTMLImageElement
  ready: boolean
  callbacks: Set<() => void>
}

const entries = new Map<string, Entry>()

/**
 * A symbol's image, which is requested only once. Returns null while it is loading, and calls `whenReady` afterward.
 */
export function getSymbolImage(url: string, whenReady: () => void): HTMLImageElement | null {
  let entry = entries.get(url)
  if (!entry) {
    const newEntry: Entry = { image: new Image(), ready: false, callbacks: new Set() }
    newEntry.image.onload = () => {
      newEntry.ready = true
      for (const callback of newEntry.callbacks) callback()
      newEntry.callbacks.clear()
    }
    newEntry.image.onerror = () => {
      console.warn(`A symbol's image can't be loaded: ${url.slice(0, 200)}`)
      newEntry.callbacks.clear()
    }
    newEntry.image.src = url
    entries.set(url, (entry = newEntry))
  }
  if (entry.ready) return entry.image
  entry.callbacks.add(whenReady)
  return null
}
