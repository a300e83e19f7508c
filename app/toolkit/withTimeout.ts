/**
 * Rejects if the response takes longer than `limit` milliseconds. The time is counted in steps: a period in which the
 * page itself is busy, and can't receive anything, counts as one step.
 */
export default function withTimeout<T>(limit: number, answer: Promise<T>, step = limit): Promise<T> {
  let timer: ReturnType<typeof setTimeout>
  const late = new Promise<never>((_, reject) => {
    const wait = (left: number) => {
      timer = setTimeout(() => {
        if (left > step) wait(left - step)
        else reject(new Error(`There was no response within ${limit} ms.`))
      }, step)
    }
    wait(limit)
  })
  return Promise.race([answer, late]).finally(() => clearTimeout(timer))
}
