interface Entry {
  image: HTMLImageElement
  ready: boolean
  waiting: Set<() => void>
}

const entries = new Map<string, Entry>()

/**
 * A symbol's image, which is requested only once. Returns null while it is loading, and calls `whenReady` afterward.
 */
export function pictureAt(url: string, whenReady: () => void): HTMLImageElement | null {
  let entry = entries.get(url)
  if (!entry) {
    const made: Entry = { image: new Image(), ready: false, waiting: new Set() }
    made.image.onload = () => {
      made.ready = true
      for (const tell of made.waiting) tell()
      made.waiting.clear()
    }
    made.image.onerror = () => {
      console.warn(`A symbol's image can't be loaded: ${url.slice(0, 200)}`)
      made.waiting.clear()
    }
    made.image.src = url
    entries.set(url, (entry = made))
  }
  if (entry.ready) return entry.image
  entry.waiting.add(whenReady)
  return null
}
