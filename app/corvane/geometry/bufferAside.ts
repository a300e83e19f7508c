import type Geometry from './Geometry'
import type { PolygonJSON } from './Geometry'
import { geodesicBuffer } from './geometryEngine'
import Polygon from './Polygon'
import type { Unit } from './unitCodes'

/** Milliseconds in which somebody may still want another distance. */
const rest = 100

/** The ground within a distance of a geometry whose outline is long, computed while the page goes on. */
export default async function bufferAside(
  place: Geometry,
  distance: number,
  unit: Unit,
  signal: AbortSignal,
): Promise<Polygon | null> {
  await new Promise((resolve) => setTimeout(resolve, rest))
  signal.throwIfAborted()
  const worker = new Worker(new URL('./engine/groundBufferWorker.ts', import.meta.url), { type: 'module' })
  try {
    const json = await new Promise<PolygonJSON | null>((resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason))
      worker.onmessage = ({ data }) => resolve(data)
      worker.onerror = (event) => reject(new Error(event.message || 'The worker has failed.'))
      worker.postMessage({ place: place.toJson(), distance, unit })
    })
    return json && new Polygon(json)
  } catch (error) {
    signal.throwIfAborted()
    // Some pages may start no workers.
    console.warn(error)
    return geodesicBuffer(place, distance, unit)
  } finally {
    worker.terminate()
  }
}
