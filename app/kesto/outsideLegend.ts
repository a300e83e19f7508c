import type CorvaneMap from 'corvane/map'
import type { WebMapJSON } from 'corvane/orlune/webMap/WebMap'

type Entry = NonNullable<WebMapJSON['operationalLayers']>[number]

/** What a map's legend leaves out: the basemap, and whatever the web map excludes. */
export default {
  /** Ids of layers. */
  layers(map: CorvaneMap): string[] {
    const webMap = map.itemInfo?.itemData as WebMapJSON | undefined
    const layers = map.layerIds.map((id) => map.getLayer(id)!)
    const ids = webMap
      ? [
          ...(webMap.baseMap?.baseMapLayers ?? []).map(({ id }) => id),
          ...(webMap.operationalLayers ?? []).flatMap(excludedIds),
          ...layers.filter((layer) => layer._basemapGalleryLayerType).map(({ id }) => id),
        ]
      : layers.filter((layer) => !layer.isOperationalLayer).map(({ id }) => id)
    const allIds = [...ids, map.getBasemap()].filter((id): id is string => !!id)
    // Documents and feeds consist of several layers.
    return allIds.flatMap((id) => {
      const parts = map.getLayer(id)?.featureLayers ?? []
      return [id, ...parts.map((part) => part.id)]
    })
  },

  /** Ids of sublayers, by the id of their layer. */
  sublayers(map: CorvaneMap): Record<string, number[]> {
    const entries = (map.itemInfo?.itemData as WebMapJSON | undefined)?.operationalLayers ?? []
    return Object.fromEntries(
      entries.map(({ id, layers = [] }) => [
        id,
        layers.filter(({ showLegend }) => showLegend === false).map((layer) => layer.id),
      ]),
    )
  },
}

/** A feature collection may exclude only some of its layers. */
function excludedIds({ id, showLegend, featureCollection }: Entry): (string | undefined)[] {
  const isExcluded = showLegend === false
  const parts = (featureCollection?.layers ?? []).filter(
    (part) => isExcluded || featureCollection!.showLegend === false || part.showLegend === false,
  )
  return [...(isExcluded ? [id] : []), ...parts.map((part) => part.id)]
}
