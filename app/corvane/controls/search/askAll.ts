import promiseList from '../../promiseList'

export interface Patience {
  /** Milliseconds to wait for the first response. */
  whole: number
  /** Milliseconds to wait for the others after the first response. */
  more: number
}

/**
 * Sends several requests at once. Resolves with the responses in the same order, and an error for each that failed.
 * Once one has responded, the others must follow soon, or they are canceled. `signal` cancels all.
 */
export default async function askAll<T>(
  asks: ((signal: AbortSignal) => Promise<T>)[],
  { whole, more }: Patience,
  signal?: AbortSignal,
): Promise<(T | Error)[]> {
  const stop = new AbortController()
  const all = signal ? AbortSignal.any([signal, stop.signal]) : stop.signal
  const end = () => stop.abort(new Error('There was no response in time.'))
  let timer = setTimeout(end, whole)
  let isAnswered = false
  const ended = new Promise<never>((_, reject) => {
    all.addEventListener('abort', () => reject(all.reason))
  })
  ended.catch(() => undefined)
  const answers = asks.map(async (ask) => {
    const answer = await Promise.race([ask(all), ended])
    if (answer !== undefined && !isAnswered) {
      isAnswered = true
      clearTimeout(timer)
      timer = setTimeout(end, more)
    }
    return answer
  })
  const outcomes = await promiseList(answers)
  clearTimeout(timer)
  return outcomes as (T | Error)[]
}
