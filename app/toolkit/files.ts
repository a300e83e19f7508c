import { isSameOrigin } from './appUrl'
import fetchOnce from './fetchOnce'

/** Milliseconds; a file that takes longer is as good as missing. */
const limit = 30000

/**
 * Reads a file of the application, named by its path below the start page, or one from elsewhere. What lies on the
 * page's own server comes from there: nor may that server send the question on to another. People may change any of them:
 * a browser that still has one asks whether it is the newest.
 */
export async function readFile(path: string): Promise<{ text: string; headers: Headers }> {
  const mode = isSameOrigin(path) ? 'same-origin' : 'cors'
  const response = await fetchOnce(path, { mode, cache: 'no-cache', signal: AbortSignal.timeout(limit) })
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
    // The engine's words tell the line, or the text around it.
    throw new Error(`${path} isn't valid JSON: ${(cause as Error).message}`, { cause })
  }
}
