import lineOfJSONError from 'rules/texts/lineOfJSONError'
import appUrl from 'toolkit/appUrl'
import { readJSON } from 'toolkit/files'

/** The URL of the folder with the application that is built here. */
export const applicationUrl = appUrl('../')

/** Shows a message at the bottom of the panel, in place of the last one. */
export function showMessage(...parts: (string | Node)[]): void {
  document.getElementById('message')!.replaceChildren(...parts)
}

export function showError(error: unknown): void {
  console.error(error)
  showMessage((error as Error).message)
}

/** Runs an action on an event, and shows its errors. */
export function addHandler(node: EventTarget, type: string, handler: (event: Event) => unknown): void {
  node.addEventListener(type, async (event) => {
    try {
      showMessage('')
      await handler(event)
    } catch (error) {
      showError(error)
    }
  })
}

/** Responses can arrive out of order. Call the result for each request to get a check whether it is the latest one. */
export function trackLatest(): () => () => boolean {
  let latestId = 0
  return () => {
    const id = ++latestId
    return () => id === latestId
  }
}

/** Reads a file of the application by its path. */
export function readFile<T>(path: string): Promise<T> {
  return readJSON<T>(new URL(path, applicationUrl).href)
}

/** Parses JSON that the user wrote, here or in a file. */
export function parseJSON(text: string, name: string) {
  try {
    return JSON.parse(text)
  } catch (cause) {
    throw new Error(`${name} isn’t valid JSON. Check line ${lineOfJSONError(text)}.`, { cause })
  }
}
