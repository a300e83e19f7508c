import { vi } from 'vitest'

export const service = 'https://tools.example/rest/services/Work/GPServer/'
export const task = `${service}Dig`

interface RecordedRequest {
  path: string
  content: Record<string, FormDataEntryValue>
}
type MockResponse = object | ((request: RecordedRequest) => object | Promise<object>)

/**
 * Mocks a geoprocessing service. `responses` has the response for each path below the service, or a list of responses
 * to return in turn. Other requests go to the real services. Returns the recorded requests.
 */
export default function mockToolService(
  responses: Record<string, MockResponse | MockResponse[]>,
): RecordedRequest[] {
  const requests: RecordedRequest[] = []
  const { fetch } = globalThis
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
    const url = new URL(input instanceof Request ? input.url : input, document.baseURI)
    if (url.host !== 'tools.example') return fetch(input, init)
    const path = `${url.origin}${url.pathname}`.replace(service, '')
    const body = (init?.body ?? []) as FormData
    const request = { path, content: Object.fromEntries([...url.searchParams, ...body]) }
    requests.push(request)
    const configured = responses[path]
    const response = Array.isArray(configured)
      ? configured.length > 1
        ? configured.shift()
        : configured[0]
      : configured
    const json = typeof response === 'function' ? await response(request) : response
    init?.signal?.throwIfAborted()
    return Response.json(json ?? { error: { code: 404, message: `There is no ${path}.` } })
  })
  return requests
}
