import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import type Extent from '../../geometry/Extent'
import { worldWidth } from '../../geometry/worlds'
import type CorvaneMap from '../../map'

/**
 * A map that was moved over the date line goes back to the usual longitudes when it rests. `turn` is told by
 * how much, so that what has not been finished yet can go along.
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
