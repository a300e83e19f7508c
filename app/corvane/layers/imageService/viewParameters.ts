import type Extent from '../../geometry/Extent'
import { encodeReference } from '../../tasks/encoding'

/** The parameters that request a view from an image service. `isFresh` adds a timestamp, which bypasses caches. */
export default function viewParameters(
  { xmin, ymin, xmax, ymax, spatialReference }: Extent,
  width: number,
  height: number,
  isFresh: boolean,
): Record<string, string | number> {
  const reference = encodeReference(spatialReference)
  return {
    bbox: [xmin, ymin, xmax, ymax].join(),
    imageSR: reference,
    bboxSR: reference,
    size: `${width},${height}`,
    ...(isFresh && { _ts: Date.now() }),
  }
}
