import type Graphic from 'corvane/graphic'
import type CorvaneMap from 'corvane/map'
import goTo from 'corvane/map/goTo'

/** How much larger than what was found the view of the map is. */
const expand = 1.5

/** Shows what was found with the ground around it. */
export default function showAround(map: CorvaneMap, found: Graphic): void {
  goTo(map, found, { expand }).catch((error) => {
    if (!map.destroyed) console.error(error)
  })
}
