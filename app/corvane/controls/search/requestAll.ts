import promiseList from '../../promiseList'

export interface Timeouts {
  /** Milliseconds to wait for the first response. */
  first: number
  /** Milliseconds to wait for the others after the first response. */
  others: number
}

/**
 * Sends several requests at once. Resolves with the responses in the same order, and an error for each that failed.
 * Once one has responded, the others must follow soon, or they are canceled. `signal` cancels all.
 */
export default async function requestAll<T>(
  requests: ((signal: AbortSignal) => Promise<T>)[],
  { first, others }: Timeouts,
  signal?: AbortSignal,
): Promise<(T | Error)[]> {
  const controller = new AbortController()
  const combinedSignal = signal ? AbortSignal.any([signal, controller.signal]) : controller.signal
  const abort = () => controller.abort(new Error('There was no response in time.'))
  let timer = setTimeout(abort, first)
  let hasResponse = false
  const aborted = new Promise<never>((_, reject) => {
    combinedSignal.addEventListener('abort', () => reject(combinedSignal.reason))
  })
  aborted.catch(() => undefined)
  const responses = requests.map(async (sendRequest) => {
    const response = await Promise.race([sendRequest(combinedSignal), aborted])
    if (response !== undefined && !hasResponse) {
      hasResponse = true
      clearTimeout(timer)
      timer = setTimeout(abort, others)
    }
    return response
  })
  const outcomes = await promiseList(responses)
  clearTimeout(timer)
  return outcomes as (T | Error)[]
}
