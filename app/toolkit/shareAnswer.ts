/** Milliseconds after which a new call no longer waits for an earlier request. */
const patience = 10_000

/**
 * Shares one request and its response among all callers. After a failure or a long wait, the next call sends a new one.
 */
export default function shareAnswer<T>(ask: () => Promise<T>): () => Promise<T> {
  let answer: Promise<T> | undefined
  return () => {
    if (answer) return answer
    const asked = ask()
    const forget = () => {
      if (answer === asked) answer = undefined
    }
    answer = asked
    const timer = setTimeout(forget, patience)
    asked.then(() => clearTimeout(timer), forget)
    return asked
  }
}
