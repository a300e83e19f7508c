/**
 * The answer, unless it takes longer than some milliseconds: then it fails. Where they are counted in steps, a time in
 * which the page itself is busy, and hears nothing, counts as one.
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
