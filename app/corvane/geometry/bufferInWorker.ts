import type Geometry from './Geometry'
import type { PolygonJSON } from './Geometry'
import { geodesicBuffer } from './geometryEngine'
import Polygon from './Polygon'
import type { Unit } from './unitCodes'

/** Milliseconds to wait first, in case the user changes the distance again. */
const debounceDelay = 100

/** Like `geodesicBuffer`, but runs in a worker, so that long outlines don't block the page. */
export default async function bufferInWorker(
  geometry: Geometry,
  distance: number,
  unit: Unit,
  signal: AbortSignal,
): Promise<Polygon | null> {
  await new Promise((resolve) => setTimeout(resolve, debounceDelay))
  signal.throwIfAborted()
  const worker = new Worker(new URL('./engine/groundBufferWorker.ts', import.meta.url), { type: 'module' })
  try {
    const json = await new Promise<PolygonJSON | null>((resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason))
      worker.onmessage = ({ data }) => resolve(data)
      worker.onerror = (event) => reject(new Error(event.message || 'The worker has failed.'))
      worker.postMessage({ geometry: geometry.toJson(), distance, unit })
    })
    return json && new Polygon(json)
  } catch (error) {
    signal.throwIfAborted()
    // Some pages aren't allowed to start workers.
    console.warn(error)
    return geodesicBuffer(geometry, distance, unit)
  } finally {
    worker.terminate()
  }
}
