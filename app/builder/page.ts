import lineOfJSONError from 'rules/texts/lineOfJSONError'
import appUrl from 'toolkit/appUrl'
import { readJSON } from 'toolkit/files'

/** Where the application lies that is built here. */
export const application = appUrl('../')

/** What happened last, at the page's foot. */
export function say(...parts: (string | Node)[]): void {
  document.getElementById('message')!.replaceChildren(...parts)
}

export function tell(error: unknown): void {
  console.error(error)
  say((error as Error).message)
}

/** Does something at an event, and tells what went wrong. */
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

/** What is asked for may come in another order: each call tells later whether it is still the last one. */
export function takeTurns(): () => () => boolean {
  let last = 0
  return () => {
    const turn = ++last
    return () => turn === last
  }
}

/** A file of the application, by its path. */
export function read<T>(path: string): Promise<T> {
  return readJSON<T>(new URL(path, application).href)
}

/** What somebody wrote by hand, here or in a file. */
export function parse(text: string, name: string) {
  try {
    return JSON.parse(text)
  } catch (cause) {
    throw new Error(`${name} isn’t valid JSON. Check line ${lineOfJSONError(text)}.`, { cause })
  }
}
