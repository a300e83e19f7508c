import type Extent from 'corvane/geometry/Extent'
import goTo from 'corvane/map/goTo'
import type BaseResultRenderer from '../BaseResultRenderer'

/** Shows a result with those that came before: whichever comes last, the map ends at the same place. */
export default async function goToResults(
  { map, config, widgetUID }: BaseResultRenderer,
  extent: Extent,
): Promise<void> {
  const others = (config.outputParams ?? []).flatMap(
    ({ name }) => map.getLayer(widgetUID + name)?.fullExtent ?? [],
  )
  await goTo(map, [extent, ...others], { expand: 1 })
}
