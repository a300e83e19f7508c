import exceptionIn from './exceptionIn'
import ServiceError, { errorIn } from './ServiceError'

export type AnswerKind = 'json' | 'text' | 'xml' | 'blob' | 'arraybuffer'

/** Reads a response in the requested format. Throws if it contains an error, or no data. */
export async function readAnswer(response: Response, kind: AnswerKind): Promise<unknown> {
  const { ok, status } = response
  const isJson = kind === 'json' || /\bjson\b/.test(response.headers.get('content-type') ?? '')
  if (ok && !isJson) {
    if (kind === 'blob') return response.blob()
    if (kind === 'arraybuffer') return response.arrayBuffer()
    const text = await response.text()
    return kind === 'xml' ? parseXml(text) : text
  }
  const bytes = await response.arrayBuffer()
  const text = new TextDecoder().decode(bytes)
  let answer: unknown
  try {
    answer = JSON.parse(text)
  } catch {
    const said = exceptionIn(text) ?? `The server returned status ${status}.`
    if (!ok) throw new ServiceError(said, status, [], status)
    if (kind === 'json') throw new ServiceError(whyNoData(text), undefined, [], status)
  }
  const error = errorIn(answer, status)
  if (error) throw error
  if (!ok) throw new ServiceError(`The server returned status ${status}.`, status, [], status)
  if (kind === 'json') return answer
  if (kind === 'text') return text
  if (kind === 'xml') return parseXml(text)
  return kind === 'blob' ? new Blob([bytes], { type: response.headers.get('content-type') ?? '' }) : bytes
}

export const unreadable = 'The server’s response can’t be read. Part of it may be missing.'

export const pageInstead = 'The server returned a web page instead of data.'

/** Describes what the server has sent instead of data. */
export function whyNoData(text: string): string {
  const start = text.trimStart()[0]
  if (!start) return 'The server returned an empty response.'
  if (start === '<') return pageInstead
  return unreadable
}

function parseXml(text: string): XMLDocument {
  const parsed = new DOMParser().parseFromString(text, 'text/xml')
  if (parsed.querySelector('parsererror')) throw new ServiceError('The server’s response isn’t valid XML.')
  return parsed
}
