/** Milliseconds after which a new call no longer waits for an earlier request. */
const timeout = 10_000

/**
 * Shares one request and its response among all callers. After a failure or a long wait, the next call sends a new one.
 */
export default function shareRequest<T>(sendRequest: () => Promise<T>): () => Promise<T> {
  let response: Promise<T> | undefined
  return () => {
    if (response) return response
    const request = sendRequest()
    const forget = () => {
      if (response === request) response = undefined
    }
    response = request
    const timer = setTimeout(forget, timeout)
    request.then(() => clearTimeout(timer), forget)
    return request
  }
}
