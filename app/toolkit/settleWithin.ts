/** Waits until all promises have settled, but not longer than this many milliseconds. */
export default async function settleWithin(timeout: number, work: Promise<unknown>[]): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const deadline = new Promise((resolve) => {
    timer = setTimeout(resolve, timeout)
  })
  await Promise.race([Promise.allSettled(work), deadline])
  clearTimeout(timer)
}
