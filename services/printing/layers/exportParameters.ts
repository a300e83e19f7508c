import createGroupFinder from '../../../rules/layers/groups'
import type { LayerJson, SublayerJson } from '../definition'

/** The part of a map service's description that is needed here. */
export interface ServiceDescription {
  copyrightText?: string
  singleFusedMapCache?: boolean
  layers?: {
    id: number
    name: string
    subLayerIds?: number[] | null
    defaultVisibility?: boolean
    parentLayerId?: number
  }[]
}

/** The parameters for a map service's `export` that select and style its layers. */
export default function exportParameters(
  { visibleLayers, layers = [] }: LayerJson,
  { layers: serviceLayers = [] }: ServiceDescription,
): Record<string, string | undefined> {
  const groups = new Set(serviceLayers.filter(({ subLayerIds }) => subLayerIds?.length).map(({ id }) => id))
  const visible = visibleLayers ? visibleLayers.map(Number) : initiallyVisible(serviceLayers)
  const definitions = new Map(layers.map(({ id, layerDefinition = {} }) => [id, layerDefinition]))
  const times = [...definitions].flatMap(([id, { layerTimeOptions }]) =>
    layerTimeOptions ? [[id, layerTimeOptions]] : [],
  )
  const time = times.length ? { layerTimeOptions: JSON.stringify(Object.fromEntries(times)) } : {}
  if (![...definitions.values()].some(({ source, drawingInfo }) => source || drawingInfo)) {
    const clauses = [...definitions].flatMap(([id, { definitionExpression: clause }]) =>
      clause ? [[id, clause]] : [],
    )
    return {
      ...(visibleLayers && { layers: `show:${visible.join()}` }),
      ...(clauses.length && { layerDefs: JSON.stringify(Object.fromEntries(clauses)) }),
      ...time,
    }
  }
  const order = orderOf(layers, visible)
  const dynamicLayers = order
    .filter((id) => !groups.has(id))
    .map((id) => {
      const { source, definitionExpression, drawingInfo } = definitions.get(id) ?? {}
      return { id, source: source ?? { type: 'mapLayer', mapLayerId: id }, definitionExpression, drawingInfo }
    })
  return { dynamicLayers: JSON.stringify(dynamicLayers), ...time }
}

/** If the request defines all visible layers, its order applies. Services number theirs from the top. */
function orderOf(layers: SublayerJson[], visible: number[]): number[] {
  const definesOrder = visible.every((id) =>
    layers.some((layer) => layer.id === id && layer.layerDefinition?.source),
  )
  return definesOrder
    ? layers.map(({ id }) => id).filter((id) => visible.includes(id))
    : visible.toSorted((a, b) => a - b)
}

function initiallyVisible(layers: NonNullable<ServiceDescription['layers']>): number[] {
  const chainOf = createGroupFinder(layers)
  return layers
    .filter((layer) => chainOf(layer).every(({ defaultVisibility }) => defaultVisibility !== false))
    .map(({ id }) => id)
}
