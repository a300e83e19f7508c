type Report = (url: string) => void

/** Puts one style sheet or script into the page, by its ending. A failure rejects. */
export function loadResource(url: string, onBeginLoad?: Report, onLoad?: Report): Promise<void> {
  onBeginLoad?.(url)
  const file = url.split('?')[0]!
  const isStyle = file.slice(file.lastIndexOf('.') + 1).toLowerCase() === 'css'
  return new Promise((resolve, reject) => {
    const element = isStyle
      ? Object.assign(document.createElement('link'), { rel: 'stylesheet', href: url })
      : Object.assign(document.createElement('script'), { src: url })
    element.addEventListener('load', () => {
      onLoad?.(url)
      resolve()
    })
    element.addEventListener('error', () => reject(new Error(`${url} can't be loaded.`)))
    ;(isStyle ? document.head : document.body).append(element)
  })
}

/** All at once; each is counted as it comes. The first failure rejects. */
export async function loadResources(
  urls: string[],
  onOneBeginLoad?: Report,
  onOneLoad?: (url: string, loadedCount: number) => void,
  onLoad?: () => void,
): Promise<void> {
  let count = 0
  await Promise.all(
    [...new Set(urls)].map((url) => loadResource(url, onOneBeginLoad, () => onOneLoad?.(url, ++count))),
  )
  onLoad?.()
}

interface Choice {
  test: boolean
  success?: string | string[]
  failure?: string | string[]
  callback?: () => void
}

/** Loads what the test selects. */
export async function testLoad({ test, success = [], failure = [], callback }: Choice): Promise<void> {
  await loadResources([test ? success : failure].flat())
  callback?.()
}

Object.assign(globalThis, { loadResource, loadResources, testLoad })
