import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import type Extent from '../../geometry/Extent'
import { worldWidth } from '../../geometry/worlds'
import type CorvaneMap from '../../map'

/**
 * After a move across the date line, the map returns to the normal range of longitudes when it stops. `turn` gets the
 * distance, so that it can move an unfinished drawing as well.
 */
export default function onWorldTurn(map: CorvaneMap, turn: (distance: number) => void): Handle {
  let moving: Extent | null = null
  const follow = ({ extent }: { extent: Extent }) => (moving = extent)
  return handles(
    map.on('pan', follow),
    map.on('zoom', follow),
    map.on('extent-change', ({ extent }) => {
      const width = map.wrapAround180 ? worldWidth(map.spatialReference) : 0
      const turns = moving && width ? Math.round((extent.xmin - moving.xmin) / width) : 0
      moving = null
      if (turns) turn(turns * width)
    }),
  )
}
