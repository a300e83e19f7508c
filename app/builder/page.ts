import lineOfJSONError from 'rules/texts/lineOfJSONError'
import appUrl from 'toolkit/appUrl'
import { readJSON } from 'toolkit/files'

/** The URL of the folder with the application that is built here. */
export const application = appUrl('../')

/** Shows a message at the bottom of the panel, in place of the last one. */
export function say(...parts: (string | Node)[]): void {
  document.getElementById('message')!.replaceChildren(...parts)
}

export function tell(error: unknown): void {
  console.error(error)
  say((error as Error).message)
}

/** Runs an action on an event, and shows its errors. */
export function when(node: EventTarget, type: string, act: (event: Event) => unknown): void {
  node.addEventListener(type, async (event) => {
    try {
      say('')
      await act(event)
    } catch (error) {
      tell(error)
    }
  })
}

/** Responses can arrive in another order. Each call returns a function that tells whether it is still the last one. */
export function takeTurns(): () => () => boolean {
  let last = 0
  return () => {
    const turn = ++last
    return () => turn === last
  }
}

/** Reads a file of the application by its path. */
export function read<T>(path: string): Promise<T> {
  return readJSON<T>(new URL(path, application).href)
}

/** Parses JSON that the user wrote, here or in a file. */
export function parse(text: string, name: string) {
  try {
    return JSON.parse(text)
  } catch (cause) {
    throw new Error(`${name} isn’t valid JSON. Check line ${lineOfJSONError(text)}.`, { cause })
  }
}
