import appUrl from 'toolkit/appUrl'
import { isOwnFile } from 'toolkit/registry'

/** The global variable in which these libraries put their entry function. */
const entry = '$'

const libraries = new Map<string, Promise<unknown>>()

/**
 * Loads a script library and then, in order, the scripts that extend it. Their URLs are separated by commas. Returns the
 * library's entry function.
 *
 * The URL of a script from outside the application has to include its digest. The script runs only if that matches:
 *
 *     https://example.com/library.js#sha256-47DEQpj8HBSa+/TImW+5JCeuQeRkm5NMpJWZG3hSuFU=
 */
export default async function loadLibrary(addresses: string): Promise<unknown> {
  const [library = '', ...extensions] = addresses.split(',').map((address) => address.trim())
  const loaded = await readLibrary(library)
  for (const extension of extensions) await readLibrary(extension)
  return loaded
}

function readLibrary(address: string): Promise<unknown> {
  let library = libraries.get(address)
  if (!library) {
    library = runScript(address).then(() => (globalThis as Record<string, unknown>)[entry])
    libraries.set(address, library)
    library.catch(() => libraries.delete(address))
  }
  return library
}

function runScript(address: string): Promise<void> {
  const [url = '', digest = ''] = address.split('#')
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
  return href.startsWith(root) && isOwnFile(href.slice(root.length))
}
