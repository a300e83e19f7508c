import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import type Extent from '../../geometry/Extent'
import { worldWidth } from '../../geometry/worlds'
import type CorvaneMap from '../../map'

/**
 * After a move across the date line, the map returns to the normal range of longitudes when it stops. `shift` gets the
 * distance, so that it can move an unfinished drawing as well.
 */
export default function onWorldWrap(map: CorvaneMap, shift: (distance: number) => void): Handle {
  let lastExtent: Extent | null = null
  const rememberExtent = ({ extent }: { extent: Extent }) => (lastExtent = extent)
  return handles(
    map.on('pan', rememberExtent),
    map.on('zoom', rememberExtent),
    map.on('extent-change', ({ extent }) => {
      const width = map.wrapAround180 ? worldWidth(map.spatialReference) : 0
      const worlds = lastExtent && width ? Math.round((extent.xmin - lastExtent.xmin) / width) : 0
      lastExtent = null
      if (worlds) shift(worlds * width)
    }),
  )
}
