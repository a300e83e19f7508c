import appUrl from 'toolkit/appUrl'
import { isAppFile } from 'toolkit/registry'

/** The global variable in which these libraries put their entry function. */
const globalName = '$'

const libraries = new Map<string, Promise<unknown>>()

/**
 * Loads a script library and then, in order, the scripts that extend it. Their URLs are separated by commas. Returns
 * the library's entry function.
 *
 * The URL of a script from outside the application has to include its digest. The script runs only if that matches:
 *
 *     https://example.com/library.js#sha256-47DEQpj8HBSa+/TImW+5JCeuQeRkm5NMpJWZG3hSuFU=
 */
export default async function loadLibrary(urls: string): Promise<unknown> {
  const [library = '', ...extensions] = urls.split(',').map((url) => url.trim())
  const loaded = await readLibrary(library)
  for (const extension of extensions) await readLibrary(extension)
  return loaded
}

function readLibrary(url: string): Promise<unknown> {
  let library = libraries.get(url)
  if (!library) {
    library = runScript(url).then(() => (globalThis as Record<string, unknown>)[globalName])
    libraries.set(url, library)
    library.catch(() => libraries.delete(url))
  }
  return library
}

function runScript(urlWithDigest: string): Promise<void> {
  const [url = '', digest = ''] = urlWithDigest.split('#')
  // Browsers ignore a digest that they can't read, and run the script.
  const isDigest = /^sha(256|384|512)-[\w+/]{43,86}={0,2}$/.test(digest)
  if (!isDigest && !isOwnScript(url)) {
    return Promise.reject(
      new Error(`${url} was blocked because it isn't a file of this application and has no digest.`),
    )
  }
  return new Promise((resolve, reject) => {
    const script = document.createElement('script')
    if (isDigest) Object.assign(script, { integrity: digest, crossOrigin: 'anonymous' })
    script.src = new URL(url, document.baseURI).href
    script.addEventListener('load', () => resolve())
    script.addEventListener('error', () => {
      script.remove()
      reject(new Error(`${url} can't be loaded, or isn't what its digest says.`))
    })
    document.head.append(script)
  })
}

function isOwnScript(url: string): boolean {
  const root = appUrl('./')
  const { href } = new URL(url, root)
  return href.startsWith(root) && isAppFile(href.slice(root.length))
}
