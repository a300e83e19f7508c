import { vi } from 'vitest'

export const service = 'https://tools.example/rest/services/Work/GPServer/'
export const task = `${service}Dig`

interface Asked {
  path: string
  content: Record<string, FormDataEntryValue>
}
type Answer = object | ((asked: Asked) => object | Promise<object>)

/**
 * Mocks a geoprocessing service. `answers` has the response for each path below the service, or a list of responses to
 * return in turn. Other requests go to the real services. Returns the recorded requests.
 */
export default function toolService(answers: Record<string, Answer | Answer[]>): Asked[] {
  const asked: Asked[] = []
  const { fetch } = globalThis
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
    const url = new URL(input instanceof Request ? input.url : input, document.baseURI)
    if (url.host !== 'tools.example') return fetch(input, init)
    const path = `${url.origin}${url.pathname}`.replace(service, '')
    const body = (init?.body ?? []) as FormData
    const one = { path, content: Object.fromEntries([...url.searchParams, ...body]) }
    asked.push(one)
    const known = answers[path]
    const answer = Array.isArray(known) ? (known.length > 1 ? known.shift() : known[0]) : known
    const said = typeof answer === 'function' ? await answer(one) : answer
    init?.signal?.throwIfAborted()
    return Response.json(said ?? { error: { code: 404, message: `There is no ${path}.` } })
  })
  return asked
}
