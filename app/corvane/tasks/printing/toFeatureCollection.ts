import type { GeometryTypeName } from '../../geometry/jsonUtils'
import { mappingBetween } from '../../geometry/projection'
import transform from '../../geometry/transform'
import type Graphic from '../../graphic'
import type { GraphicJSON } from '../../graphic'
import { withVisuals } from '../../layers/drawing/looks'
import type FeatureLayer from '../../layers/FeatureLayer'
import type { FieldJSON } from '../../layers/Field'
import type DescribedLayer from '../../layers/features/DescribedLayer'
import type GraphicsLayer from '../../layers/GraphicsLayer'
import type CorvaneMap from '../../map'
import type ClassBreaksRenderer from '../../renderers/ClassBreaksRenderer'
import type Renderer from '../../renderers/Renderer'
import type UniqueValueRenderer from '../../renderers/UniqueValueRenderer'
import type MapSymbol from '../../symbols/MapSymbol'
import type { SymbolJSON } from '../../symbols/MapSymbol'
import { asPolygon } from '../encoding'
import type { PrintedCollection } from './definition'
import simplifySymbols, { type SymbolCache } from './simplifySymbols'
import withClassLabels from './withClassLabels'

/** The bottom one first. */
const kinds = {
  polygon: 'corvaneGeometryPolygon',
  polyline: 'corvaneGeometryPolyline',
  multipoint: 'corvaneGeometryMultipoint',
  point: 'corvaneGeometryPoint',
  text: 'corvaneGeometryPoint',
} satisfies Record<string, GeometryTypeName>
type Kind = keyof typeof kinds

/**
 * A layer's graphics as they look at a scale, grouped by type of geometry. A feature only includes its symbol if the
 * renderer alone doesn't determine it.
 */
export default function toFeatureCollection(
  layer: GraphicsLayer,
  { map: { spatialReference }, scale, showLabels }: { map: CorvaneMap; scale: number; showLabels: boolean },
  graphics: Graphic[] = layer.graphics,
): { layers: PrintedCollection[] } {
  const renderer = layer._currentRenderer
  const isDataDriven = !!renderer?.isDataDriven
  const symbolCache: SymbolCache = new Map()
  const features = new Map<Kind, GraphicJSON[]>()
  for (const graphic of graphics) {
    const { geometry, attributes } = graphic
    const symbol = graphic.visible && geometry ? layer._getSymbol(graphic) : null
    if (!geometry || !symbol) continue
    const mapping = mappingBetween(geometry.spatialReference, spatialReference)
    if (!mapping) continue
    const projected = transform(asPolygon(geometry), mapping, spatialReference)
    const hasOwnSymbol = symbol !== renderer?.getSymbol(graphic)
    const symbolJson = hasOwnSymbol
      ? symbol.toJson()
      : isDataDriven
        ? applyVisuals(symbol, renderer, graphic, scale)
        : null
    const json = symbolJson && simplifySymbols(symbolJson, symbolCache)
    // Texts that the renderer draws are treated like its other symbols.
    const isText = json?.type === 'corvaneTS'
    const kind = isText && projected.type === 'point' ? 'text' : (projected.type as Kind)
    if (!features.has(kind)) features.set(kind, [])
    features.get(kind)!.push({
      geometry: projected.toJson(),
      ...(json && { symbol: hasOwnSymbol ? withSolidOutline(json) : json }),
      // Texts need no attributes.
      ...(!isText && { attributes: layer.hasRecords ? attributes : getPlainValues(attributes) }),
    })
  }

  const title = layer.hasRecords && (layer.title || layer.name || layer.id)
  const { labelingInfo, typeIdField, types = [] } = layer as Partial<FeatureLayer>
  const hasLabels = showLabels && !!labelingInfo?.length
  const rendererInfo = renderer &&
    !isDataDriven && {
      renderer: simplifySymbols(withClassLabels(renderer.toJson(), renderer, layer), symbolCache),
    }
  const fields = getFields(layer, hasLabels)
  return {
    layers: (Object.keys(kinds) as Kind[]).flatMap((kind) => {
      const matching = features.get(kind)
      if (!matching) return []
      const geometryType = kinds[kind]
      const drawingInfo = {
        ...(matching.some(({ symbol }) => !symbol) && rendererInfo),
        ...(hasLabels && { labelingInfo }),
      }
      const details = kind !== 'text' && {
        ...(title && { name: title }),
        ...(Object.keys(drawingInfo).length && { drawingInfo }),
        ...(fields.length && { fields }),
        ...(hasLabels && typeIdField && { typeIdField, types: types.map((type) => type.toJson()) }),
      }
      return {
        layerDefinition: { name: `${kind}Layer`, geometryType, ...details },
        featureSet: { geometryType, features: matching },
      }
    }),
  }
}

/** Tools store objects with their graphics that can't be sent, such as the features in a cluster. */
function getPlainValues(attributes: Graphic['attributes']): Graphic['attributes'] {
  return Object.fromEntries(Object.entries(attributes).filter(([, value]) => typeof value !== 'object'))
}

function applyVisuals(
  symbol: MapSymbol,
  renderer: Renderer | null,
  graphic: Graphic,
  scale: number,
): SymbolJSON {
  const visuals = renderer?.rendererFor(graphic)?.getVisuals(graphic, scale)
  return (visuals ? withVisuals(symbol, visuals) : symbol).toJson()
}

/**
 * Print services expect the outline of a graphic's own symbol to be either opaque or invisible. Its real opacity is in
 * a separate property, for services that support it.
 */
function withSolidOutline(json: SymbolJSON): SymbolJSON {
  const { outline } = json as { outline?: { color?: number[] | null } }
  const { color } = outline ?? {}
  const alpha = color?.[3]
  if (!color || !alpha || alpha === 255) return json
  return { ...json, outline: { ...outline, color: [...color.slice(0, 3), 255], opacity: alpha / 255 } }
}

/**
 * The layer's own fields, with their domains and formats if it has labels, or else the fields that its renderer uses.
 */
function getFields(
  { fields, _currentRenderer: renderer }: GraphicsLayer & Partial<DescribedLayer>,
  hasLabels: boolean,
): FieldJSON[] {
  if (fields?.length)
    return fields.map(({ name, type, domain, format }) => ({
      name,
      type,
      ...(hasLabels && domain && { domain: domain.toJson() }),
      ...(hasLabels && format && { format }),
    }))
  const { attributeField, attributeField2, attributeField3 } = (renderer ??
    {}) as Partial<UniqueValueRenderer>
  const { normalizationField } = (renderer ?? {}) as Partial<ClassBreaksRenderer>
  const type = `corvaneFieldType${renderer?.type === 'classBreaks' ? 'Double' : 'String'}`
  return [attributeField, attributeField2, attributeField3, normalizationField].flatMap((name) =>
    typeof name === 'string' ? { name, type } : [],
  )
}
