import type Graphic from 'corvane/graphic'
import type CorvaneMap from 'corvane/map'
import goTo from 'corvane/map/goTo'

/** How much larger the map's view is than the feature. */
const expand = 1.5

/** Shows a feature with its surroundings. */
export default function zoomToFeature(map: CorvaneMap, feature: Graphic): void {
  goTo(map, feature, { expand }).catch((error) => {
    if (!map.destroyed) console.error(error)
  })
}
