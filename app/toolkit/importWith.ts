import withTimeout from './withTimeout'

/** Milliseconds. Callers wait slightly longer. */
const patience = 14_000

const files = new Map<string, Promise<unknown>>()

/**
 * Imports a module after loading all its files. Browsers request an imported script only once: if that request hangs,
 * all later imports hang, too. Files that failed to load here are requested again next time.
 */
export default async function importWith<T>(
  load: () => Promise<T>,
  names: string[] = [],
  importer = document.baseURI,
): Promise<T> {
  await Promise.all(names.map((name) => bring(new URL(name, importer).href)))
  return load()
}

function bring(url: string): Promise<unknown> {
  const known = files.get(url)
  if (known) return known
  const isInPage = [...document.querySelectorAll('link')].some(({ href }) => href === url)
  const file = isInPage ? Promise.resolve() : url.endsWith('.css') ? bringSheet(url) : bringScript(url)
  files.set(url, file)
  file.catch(() => files.delete(url))
  return file
}

/** Loads a script into the browser's cache, where the import finds it. */
async function bringScript(url: string): Promise<void> {
  const late = new AbortController()
  const arrive = async () => {
    const answer = await fetch(url, { signal: late.signal })
    if (!answer.ok) throw new Error(`${url} can't be loaded.`)
    await answer.blob()
  }
  await withTimeout(patience, arrive(), 1000).finally(() => late.abort())
}

async function bringSheet(href: string): Promise<void> {
  const link = Object.assign(document.createElement('link'), { rel: 'stylesheet', crossOrigin: '', href })
  const arrival = new Promise((resolve, reject) => {
    Object.assign(link, { onload: resolve, onerror: reject })
    document.head.append(link)
  })
  try {
    await withTimeout(patience, arrival, 1000)
  } catch {
    link.remove()
    throw new Error(`${href} can't be loaded.`)
  }
}
