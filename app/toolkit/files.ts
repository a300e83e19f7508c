/** Milliseconds until a file begins to come, and until it is there; some are large, and some networks slow. */
const limits = { begin: 20_000, end: 180_000 }

/** Reads a file of the application, named by its path below the start page, or one from elsewhere. */
export async function readText(path: string): Promise<string> {
  const beginning = new AbortController()
  const timer = setTimeout(() => beginning.abort(new Error(`${path} doesn't come.`)), limits.begin)
  const signal = AbortSignal.any([beginning.signal, AbortSignal.timeout(limits.end)])
  const response = await fetch(path, { signal }).finally(() => clearTimeout(timer))
  if (!response.ok) throw new Error(`${path} answered ${response.status}.`)
  return response.text()
}

export async function readJSON<T>(path: string): Promise<T> {
  const text = await readText(path)
  try {
    return JSON.parse(text)
  } catch {
    throw new Error(`${path} is no valid JSON.`)
  }
}
