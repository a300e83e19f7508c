/** Milliseconds; who asks again after so long without an answer wants another try. */
const patience = 10_000

/**
 * One question for all who ask: they share its answer. After a failure, or when nothing comes for a while, the next
 * one asks anew.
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
