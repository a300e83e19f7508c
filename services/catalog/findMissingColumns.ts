import { findFieldByName } from '../../rules/where/readClause'
import { fieldsOf } from '../maps/drawing/rendering'
import type Catalog from './Catalog'
import type { LayerEntry } from './types'

interface MapLayer {
  id?: unknown
  url?: string
  popupInfo?: { title?: string | null }
  layers?: MapLayer[]
}

interface MapEntry {
  id: string
  layers: MapLayer[]
  tables?: MapLayer[]
}

/** Reports titles and symbols that use a missing column, because users would see nothing in its place. */
export default function findMissingColumns(catalog: Catalog, maps: MapEntry[]): string[] {
  const usages = catalog.services.flatMap(({ name, layers }) =>
    layers.flatMap((layer) => {
      const { displayField, renderer = {}, fields = [] } = layer
      // Renderers may write field names in a different case.
      const missingFields = fieldsOf(renderer).filter((field) => !findFieldByName(fields, field))
      return Object.entries({ displayField: displayField || [], renderer: missingFields }).map(
        ([property, names]) => ({
          where: `The ${property} of "${layer.name}" in the service "${name}"`,
          names: [names].flat(),
          layer: layer as LayerEntry | undefined,
        }),
      )
    }),
  )
  for (const { id: map, layers, tables = [] } of maps)
    for (const { id, url = '', popupInfo, layers: subLayers = [] } of [...layers, ...tables])
      for (const subLayer of [{ id: /\d+$/.exec(url)?.[0], popupInfo }, ...subLayers])
        usages.push({
          where: `The pop-up title of "${id}" in the map "${map}"`,
          names: [...(subLayer.popupInfo?.title ?? '').matchAll(/\{([^{}]+)\}/g)].map(([, name]) => name),
          layer: layerAt(catalog, url, Number(subLayer.id)),
        })
  return usages.flatMap(({ where, names, layer }) => {
    const columns = layer?.fields?.map(({ name }) => name)
    return names
      .filter((name) => columns && !columns.includes(name))
      .map((name) => `${where} uses "${name}", which isn't a column. The columns are ${columns!.join(', ')}.`)
  })
}

function layerAt(catalog: Catalog, url: string, id: number): LayerEntry | undefined {
  const [, hosted, name] = /(\/demo)?\/server\/rest\/services\/(.+?)\/\w+Server\b/.exec(url) ?? []
  const service = name && catalog.findService(name, !!hosted)
  return service ? catalog.findLayer(service, id) : undefined
}
