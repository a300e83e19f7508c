import type Graphic from 'corvane/graphic'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import TextSymbol from 'corvane/symbols/TextSymbol'

export const objectIdName = 'OBJECTID'

/** The layers for drawings, from bottom to top. */
const kinds = [
  { name: 'areas', geometryType: 'corvaneGeometryPolygon' },
  { name: 'lines', geometryType: 'corvaneGeometryPolyline' },
  { name: 'points', geometryType: 'corvaneGeometryPoint' },
  { name: 'text', geometryType: 'corvaneGeometryPoint' },
] as const

export type DisplayLayers = Record<(typeof kinds)[number]['name'], GraphicsLayer>

/** Graphics layers, which don't appear in layer lists. */
export function createGraphicsLayers(): DisplayLayers {
  return createLayers(() => new GraphicsLayer())
}

/** Feature layers, which appear in layer lists under the given names. */
export function createFeatureLayers(names: Record<keyof DisplayLayers, string>): DisplayLayers {
  return createLayers(({ name, geometryType }) => {
    const fields = [{ name: objectIdName, alias: objectIdName, type: 'corvaneFieldTypeOID' }]
    const layerDefinition = { name: names[name], geometryType, fields }
    const layer = new FeatureLayer({ layerDefinition, featureSet: null })
    // Every drawing has its own symbol, so the layer has none to show in legends.
    layer.setRenderer(null)
    return layer as unknown as GraphicsLayer
  })
}

function createLayers(createLayer: (kind: (typeof kinds)[number]) => GraphicsLayer): DisplayLayers {
  return Object.fromEntries(kinds.map((kind) => [kind.name, createLayer(kind)])) as DisplayLayers
}

/** The layer that a graphic belongs in, if any. */
export function layerFor({ geometry, symbol }: Graphic, layers: DisplayLayers): GraphicsLayer | undefined {
  if (geometry?.type === 'point') return symbol instanceof TextSymbol ? layers.text : layers.points
  if (geometry?.type === 'polyline') return layers.lines
  return geometry?.type === 'polygon' || geometry?.type === 'extent' ? layers.areas : undefined
}
