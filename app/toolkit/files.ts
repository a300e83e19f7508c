import { isSameOrigin } from './appUrl'
import fetchWithPreload from './fetchWithPreload'

/** Milliseconds after which a file counts as missing. */
const timeout = 30000

/**
 * Reads one of the application's files by its path relative to the start page, or a file from another server. A file on
 * the page's own server may not redirect to another server. Files may have been edited, so the browser checks whether
 * its copy is current.
 */
export async function readFile(path: string): Promise<{ text: string; headers: Headers }> {
  const mode = isSameOrigin(path) ? 'same-origin' : 'cors'
  const response = await fetchWithPreload(path, {
    mode,
    cache: 'no-cache',
    signal: AbortSignal.timeout(timeout),
  })
  if (!response.ok) throw new Error(`${path} returned status ${response.status}.`)
  return { text: await response.text(), headers: response.headers }
}

export async function readText(path: string): Promise<string> {
  return (await readFile(path)).text
}

export async function readJSON<T>(path: string): Promise<T> {
  const text = await readText(path)
  try {
    return JSON.parse(text)
  } catch (cause) {
    // The browser's message contains the line of the error, or the text around it.
    throw new Error(`${path} isn't valid JSON: ${(cause as Error).message}`, { cause })
  }
}
