import request from 'corvane/request'
import { readJSON } from 'toolkit/files'
import lineOfJSONError from 'toolkit/lineOfJSONError'

/** Where the application lies that is built here. */
export const application = new URL('../', document.baseURI).href

/** What happened last, at the page's foot. */
export function say(text: string): void {
  document.getElementById('message')!.textContent = text
}

export function tell(error: unknown): void {
  console.error(error)
  say((error as Error).message)
}

/** Does something at an event, and tells what went wrong. */
export function when(node: EventTarget, type: string, act: () => unknown): void {
  node.addEventListener(type, async () => {
    try {
      say('')
      await act()
    } catch (error) {
      tell(error)
    }
  })
}

/** A file of the application, by its path, or an answer of the portal, which tells of its failures in a record. */
export async function read<T>(address: string): Promise<T> {
  const { href: url } = new URL(address, application)
  // Some of it only its owner may see: that one is known, or asked for.
  if (url.includes('/sharing/rest/')) return request<T>({ url })
  const answer = await readJSON<T & { error?: { message: string } }>(url)
  if (answer?.error) throw new Error(answer.error.message)
  return answer
}

/** What somebody wrote by hand, here or in a file. */
export function parse(text: string, name: string) {
  try {
    return JSON.parse(text)
  } catch (cause) {
    throw new Error(`${name} is no valid JSON: look at line ${lineOfJSONError(text)}.`, { cause })
  }
}

/** Where a portal's item has its configuration. */
export function dataOf(portal: string, id: string): string {
  return new URL(`${portal}/sharing/rest/content/items/${encodeURIComponent(id)}/data?f=json`, application)
    .href
}

/** What a portal has of a type; `name` tells whoever misses it. */
export async function search(
  portal: string,
  type: string,
  name: string,
): Promise<{ id: string; title: string }[]> {
  const query = new URLSearchParams({ f: 'json', num: '100', q: `type:"${type}"` })
  const address = `${portal}/sharing/rest/search?${query}`
  try {
    return (await read<{ results: { id: string; title: string }[] }>(address)).results
  } catch (cause) {
    throw new Error(`The portal doesn’t list its ${name}.`, { cause })
  }
}
