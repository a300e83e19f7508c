import fetchAgain from './fetchAgain'
import withTimeout from './withTimeout'

/** Milliseconds. Callers wait slightly longer. */
const timeout = 14_000

const files = new Map<string, Promise<unknown>>()

/**
 * Imports a module after loading all its files. Browsers request an imported script only once: if that request hangs,
 * all later imports hang, too. Files that failed to load here are requested again next time.
 */
export default async function importWithFiles<T>(
  load: () => Promise<T>,
  names: string[] = [],
  importer = document.baseURI,
): Promise<T> {
  await Promise.all(names.map((name) => preload(new URL(name, importer).href)))
  return load()
}

function preload(url: string): Promise<unknown> {
  const existing = files.get(url)
  if (existing) return existing
  const isInPage = [...document.querySelectorAll('link')].some(({ href }) => href === url)
  const file = isInPage ? Promise.resolve() : url.endsWith('.css') ? loadStylesheet(url) : download(url)
  files.set(url, file)
  file.catch(() => files.delete(url))
  return file
}

/** Loads a file into the browser's cache, where the page finds it. */
async function download(url: string): Promise<void> {
  const controller = new AbortController()
  const read = async () => {
    const response = await fetchAgain(url, { signal: controller.signal })
    if (!response.ok) throw new Error(`${url} can't be loaded.`)
    await response.blob()
  }
  await withTimeout(timeout, read(), 1000).finally(() => controller.abort())
}

async function loadStylesheet(href: string): Promise<void> {
  const link = Object.assign(document.createElement('link'), { rel: 'stylesheet', crossOrigin: '' })
  const loaded = new Promise((resolve, reject) => Object.assign(link, { onload: resolve, onerror: reject }))
  // Later stylesheets take precedence, so each has its place from the start.
  document.head.append(link)
  try {
    await download(href)
    link.href = href
    await withTimeout(timeout, loaded, 1000)
  } catch {
    link.remove()
    throw new Error(`${href} can't be loaded.`)
  }
}
