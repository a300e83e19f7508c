import type Extent from 'corvane/geometry/Extent'
import goTo from 'corvane/map/goTo'
import type BaseResultRenderer from '../BaseResultRenderer'

/** Zooms to a result and all earlier ones, so that the final view doesn't depend on which arrives last. */
export default async function goToResults(
  { map, config, widgetUID }: BaseResultRenderer,
  extent: Extent,
): Promise<void> {
  const others = (config.outputParams ?? []).flatMap(
    ({ name }) => map.getLayer(widgetUID + name)?.fullExtent ?? [],
  )
  await goTo(map, [extent, ...others], { expand: 1 })
}
