import findExceptionText from './findExceptionText'
import ServiceError, { findError } from './ServiceError'

export type ResponseFormat = 'json' | 'text' | 'xml' | 'blob' | 'arraybuffer'

/** Reads a response in the requested format. Throws if it contains an error, or no data. */
export async function readResponse(response: Response, format: ResponseFormat): Promise<unknown> {
  const { ok, status } = response
  const isJson = format === 'json' || /\bjson\b/.test(response.headers.get('content-type') ?? '')
  if (ok && !isJson) {
    if (format === 'blob') return response.blob()
    if (format === 'arraybuffer') return response.arrayBuffer()
    const text = await response.text()
    return format === 'xml' ? parseXml(text) : text
  }
  const bytes = await response.arrayBuffer()
  const text = new TextDecoder().decode(bytes)
  let data: unknown
  try {
    data = JSON.parse(text)
  } catch {
    const message = findExceptionText(text) ?? `The server returned status ${status}.`
    if (!ok) throw new ServiceError(message, status, [], status)
    if (format === 'json') throw new ServiceError(explainMissingData(text), undefined, [], status)
  }
  const error = findError(data, status)
  if (error) throw error
  if (!ok) throw new ServiceError(`The server returned status ${status}.`, status, [], status)
  if (format === 'json') return data
  if (format === 'text') return text
  if (format === 'xml') return parseXml(text)
  return format === 'blob' ? new Blob([bytes], { type: response.headers.get('content-type') ?? '' }) : bytes
}

export const unreadableMessage = 'The server’s response can’t be read. Part of it may be missing.'

export const webPageMessage = 'The server returned a web page instead of data.'

/** Describes what the server has sent instead of data. */
export function explainMissingData(text: string): string {
  const start = text.trimStart()[0]
  if (!start) return 'The server returned an empty response.'
  if (start === '<') return webPageMessage
  return unreadableMessage
}

function parseXml(text: string): XMLDocument {
  const parsed = new DOMParser().parseFromString(text, 'text/xml')
  if (parsed.querySelector('parsererror')) throw new ServiceError('The server’s response isn’t valid XML.')
  return parsed
}
