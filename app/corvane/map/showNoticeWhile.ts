import type CorvaneMap from '../map'
import showMapNotice from './showMapNotice'

/** Milliseconds: work that ends sooner needs no message. */
const delay = 500

/** Shows a message on the map until the work has ended, unless it ends quickly. */
export default async function showNoticeWhile<T>(
  map: CorvaneMap,
  text: string,
  work: Promise<T>,
): Promise<T> {
  let remove: (() => void) | undefined
  const timer = setTimeout(() => {
    remove = showMapNotice(map, text, { isStatus: true }).remove
  }, delay)
  try {
    return await work
  } finally {
    clearTimeout(timer)
    remove?.()
  }
}
