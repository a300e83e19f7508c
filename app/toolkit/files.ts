/** Milliseconds; as long as a request to a service may take. */
const limit = 180000

/** Reads a file of the application, named by its path below the start page, or one from elsewhere. */
export async function readText(path: string): Promise<string> {
  const response = await fetch(path, { signal: AbortSignal.timeout(limit) })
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
