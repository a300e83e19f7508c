type UrlCallback = (url: string) => void

/** Adds a style sheet or script to the page, depending on the file's extension. Rejects if it can't be loaded. */
export function loadResource(url: string, onBeginLoad?: UrlCallback, onLoad?: UrlCallback): Promise<void> {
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

/** Loads all files at once, and counts them as they load. Rejects if one fails. */
export async function loadResources(
  urls: string[],
  onOneBeginLoad?: UrlCallback,
  onOneLoad?: (url: string, loadedCount: number) => void,
  onLoad?: () => void,
): Promise<void> {
  let count = 0
  await Promise.all(
    [...new Set(urls)].map((url) => loadResource(url, onOneBeginLoad, () => onOneLoad?.(url, ++count))),
  )
  onLoad?.()
}

interface TestLoadOptions {
  test: boolean
  success?: string | string[]
  failure?: string | string[]
  callback?: () => void
}

/** Loads one of two sets of files, depending on `test`. */
export async function testLoad({
  test,
  success = [],
  failure = [],
  callback,
}: TestLoadOptions): Promise<void> {
  await loadResources([test ? success : failure].flat())
  callback?.()
}

Object.assign(globalThis, { loadResource, loadResources, testLoad })
