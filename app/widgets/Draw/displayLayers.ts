import type Graphic from 'corvane/graphic'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import TextSymbol from 'corvane/symbols/TextSymbol'

export const objectIdName = 'OBJECTID'

/** From the lowest to the highest. */
const kinds = [
  { name: 'areas', geometryType: 'corvaneGeometryPolygon' },
  { name: 'lines', geometryType: 'corvaneGeometryPolyline' },
  { name: 'points', geometryType: 'corvaneGeometryPoint' },
  { name: 'text', geometryType: 'corvaneGeometryPoint' },
] as const

export type DisplayLayers = Record<(typeof kinds)[number]['name'], GraphicsLayer>

/** Layers that no layer list shows. */
export function plainLayers(): DisplayLayers {
  return fromKinds(() => new GraphicsLayer())
}

/** Layers of features under the names that the texts give them. */
export function featureLayers(names: Record<keyof DisplayLayers, string>): DisplayLayers {
  return fromKinds(({ name, geometryType }) => {
    const fields = [{ name: objectIdName, alias: objectIdName, type: 'corvaneFieldTypeOID' }]
    const layerDefinition = { name: names[name], geometryType, fields }
    const layer = new FeatureLayer({ layerDefinition, featureSet: null })
    // Every drawing has its own symbol; legends have none to show.
    layer.setRenderer(null)
    return layer as unknown as GraphicsLayer
  })
}

function fromKinds(make: (kind: (typeof kinds)[number]) => GraphicsLayer): DisplayLayers {
  return Object.fromEntries(kinds.map((kind) => [kind.name, make(kind)])) as DisplayLayers
}

/** The layer that shows a graphic, if one does. */
export function layerFor({ geometry, symbol }: Graphic, layers: DisplayLayers): GraphicsLayer | undefined {
  if (geometry?.type === 'point') return symbol instanceof TextSymbol ? layers.text : layers.points
  if (geometry?.type === 'polyline') return layers.lines
  return geometry?.type === 'polygon' || geometry?.type === 'extent' ? layers.areas : undefined
}
