import promiseList from '../../promiseList'

export interface Patience {
  /** Milliseconds that anybody has for an answer. */
  whole: number
  /** Milliseconds that the others still have once somebody has answered. */
  more: number
}

/**
 * Asks several at once and resolves with their answers in their places, an error where there is none. One that
 * doesn't answer holds up the others for a moment only; its request is ended then, as all are by `signal`.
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
