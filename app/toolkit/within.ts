/** The answer, unless it takes longer than some milliseconds: then it fails. */
export default function within<T>(limit: number, answer: Promise<T>): Promise<T> {
  let timer: ReturnType<typeof setTimeout>
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`There was no answer within ${limit} ms.`)), limit)
  })
  return Promise.race([answer, late]).finally(() => clearTimeout(timer))
}
