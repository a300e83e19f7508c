import type Extent from '../../geometry/Extent'
import { encodeReference } from '../../tasks/encoding'

/** What tells an image service which part of the world is wanted; with a time stamp no stored answer will do. */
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
