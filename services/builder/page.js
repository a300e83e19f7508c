import { readJSON } from '../toolkit/files.js'

export const $ = (id) => document.getElementById(id)

export function tell(error) {
  console.error(error)
  $('message').textContent = error.message
}

/** Does something at an event, and tells what went wrong. */
export function on(node, event, act) {
  node.addEventListener(event, async (happened) => {
    try {
      $('message').textContent = ''
      await act(happened)
    } catch (error) {
      tell(error)
    }
  })
}

export function make(name, facts = {}, ...content) {
  const node = Object.assign(document.createElement(name), facts)
  node.append(...content)
  return node
}

/** A portal tells of its failures in a record. */
export async function read(address) {
  const answer = await readJSON(address)
  if (answer?.error) throw new Error(answer.error.message)
  return answer
}
