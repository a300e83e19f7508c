import type CorvaneMap from '../map'
import tellOnMap from './tellOnMap'

/** Milliseconds: what ends sooner needs no word. */
const patience = 500

/** Says on the map what is on its way, until it has ended. */
export default async function tellWhile<T>(map: CorvaneMap, text: string, work: Promise<T>): Promise<T> {
  let remove: (() => void) | undefined
  const timer = setTimeout(() => {
    remove = tellOnMap(map, text, { isStatus: true }).remove
  }, patience)
  try {
    return await work
  } finally {
    clearTimeout(timer)
    remove?.()
  }
}
