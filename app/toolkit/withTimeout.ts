/**
 * Rejects if the response takes longer than `limit` milliseconds. The time is counted in steps: a period in which the
 * page itself is busy, and can't receive anything, counts as one step.
 */
export default function withTimeout<T>(limit: number, response: Promise<T>, step = limit): Promise<T> {
  let timer: ReturnType<typeof setTimeout>
  const timeout = new Promise<never>((_, reject) => {
    const wait = (remaining: number) => {
      timer = setTimeout(() => {
        if (remaining > step) wait(remaining - step)
        else reject(new Error(`There was no response within ${limit} ms.`))
      }, step)
    }
    wait(limit)
  })
  return Promise.race([response, timeout]).finally(() => clearTimeout(timer))
}
