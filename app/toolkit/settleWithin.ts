/** Waits until all have ended, one way or the other, but not longer than so many milliseconds. */
export default async function settleWithin(time: number, work: Promise<unknown>[]): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const limit = new Promise((resolve) => {
    timer = setTimeout(resolve, time)
  })
  await Promise.race([Promise.allSettled(work), limit])
  clearTimeout(timer)
}
