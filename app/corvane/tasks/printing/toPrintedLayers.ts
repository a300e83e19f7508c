import { stripHTML } from 'toolkit/html'
import { describeSubject } from '../../controls/legend/titles'
import type Extent from '../../geometry/Extent'
import type Rect from '../../geometry/Rect'
import { moveToMainWorld } from '../../geometry/worlds'
import type Graphic from '../../graphic'
import { belongsTo } from '../../identity/servers'
import kernel from '../../kernel'
import type FeatureLayer from '../../layers/FeatureLayer'
import type GraphicsLayer from '../../layers/GraphicsLayer'
import { getVisibleLayerIds } from '../../layers/LayerInfo'
import type Layer from '../../layers/layer'
import type { PrintSource } from '../../layers/layer'
import type OrluneDynamicMapServiceLayer from '../../layers/OrluneDynamicMapServiceLayer'
import type CorvaneMap from '../../map'
import takeSnapshot from '../../map/takeSnapshot'
import HeatmapRenderer from '../../renderers/HeatmapRenderer'
import { parseUrl, urlToObject } from '../../urlUtils'
import type { LegendEntry, PrintedCollection, PrintedLayer } from './definition'
import simplifySymbols from './simplifySymbols'
import toFeatureCollection from './toFeatureCollection'
import withClassLabels from './withClassLabels'

export interface LayerPrintOptions {
  map: CorvaneMap
  /** The scale for sizes that depend on it. */
  scale: number
  /** Whether the paper has the same scale as the screen. */
  keepsScale: boolean
  showLabels: boolean
  /** The URL of the print service. */
  printerUrl: string
  /** Collects the names of layers that can't be sent. */
  missing: string[]
}

/**
 * The layers that are turned on, the bottom one first. Those that are hidden at the map's scale are included, because
 * the paper may have another scale.
 */
export function getVisibleLayers({ _drawnLayers, graphics, _highlightLayers }: CorvaneMap): Layer[] {
  return [..._drawnLayers, graphics, ..._highlightLayers].filter((layer) => {
    const isTurnedOff = layer.suspended && layer.visibleAtMapScale
    return layer.loaded && layer.visible && !isTurnedOff
  })
}

/** The names of layers that the map should show, but hasn't loaded. */
export function findMissingLayers(map: CorvaneMap): string[] {
  const unloaded = map.layers.filter(({ loaded, visible }) => visible && !loaded)
  return [...new Set([...map._missingLayers(), ...unloaded.map(({ id, title }) => title || id)])]
}

/** A layer in the format of print services, with its selected features on top. Empty if there is nothing to show. */
export default function toPrintedLayers(layer: Layer, options: LayerPrintOptions): PrintedLayer[] {
  const { id, opacity, minScale, maxScale, copyright, timeInfo, useMapTime } = layer
  const title = layer.title ?? layer.name
  const subject = layer.isGraphicsLayer && describeSubject(layer as FeatureLayer, options.scale)
  const common = {
    id,
    ...(title && { title }),
    opacity,
    minScale,
    maxScale,
    ...(copyright && { copyright: stripHTML(copyright) }),
    ...(subject && { subject }),
    ...(layer.clip && { clip: clipOf(layer.clip, options.map) }),
    ...(layer.isGraphicsLayer && (layer as GraphicsLayer)._isSketch && { isSketch: true }),
    ...(timeInfo && !useMapTime && { timeAnimation: false }),
  }
  const isImage =
    !layer.isGraphicsLayer || !!(layer as GraphicsLayer)._rendererAt(options.map.getScale())?.drawsImage
  const source = layer._printSource(options.showLabels, options.scale)
  if (source?.description.visibleLayers?.length === 0) return []
  const { drawingInfo } = (source?.description['layerDefinition'] ??
    {}) as PrintedCollection['layerDefinition']
  if (drawingInfo?.renderer) {
    const featureLayer = layer as FeatureLayer
    const renderer = featureLayer._rendererAt(options.scale)
    drawingInfo.renderer = withClassLabels(drawingInfo.renderer, renderer, featureLayer)
    // The paper may not show the densest location on the screen, but a heat map has to keep its colors.
    if (options.keepsScale && renderer instanceof HeatmapRenderer)
      drawingInfo.renderer['peak'] = renderer.peak
  }
  const access = source && getServiceAccess(source, options.printerUrl)
  const service = access && { ...simplifySymbols(source.description), ...access }
  const fromPage = (graphics?: Graphic[]) => {
    const featureCollection = toFeatureCollection(layer as GraphicsLayer, options, graphics)
    return featureCollection.layers.length ? [{ ...common, featureCollection }] : []
  }
  const selection =
    service && layer.isGraphicsLayer
      ? fromPage(getHighlightedFeatures(layer as FeatureLayer)).map((part) => ({
          ...part,
          id: `${id}_selection`,
        }))
      : []
  if (service && !source.isRarelySupported) return [{ ...common, ...service }, ...selection]

  const snapshot = isImage && !layer.suspended ? takeLayerSnapshot(layer, options.map) : null
  // The image already has the layer's opacity.
  const content: PrintedLayer[] = isImage
    ? snapshot
      ? [{ ...common, opacity: 1, ...snapshot }]
      : []
    : fromPage()
  const coverage = {
    ...getCoverage(layer, options.map, isImage),
    ...(layer.drawingError && { isIncomplete: true }),
  }
  if (!service) {
    if (!content.length && isMissing(layer, options.scale, isImage)) {
      options.missing.push(title || id)
      console.warn(`The layer "${id}" can't be printed because its images can't be read.`)
    }
    return content.map((part) => ({ ...part, ...coverage }))
  }
  // Other print services print what the screen shows, but ours reads everything from the layer's service.
  if (!content.length) return [{ ...common, ...service }]
  return [
    ...content.map((part) => ({ ...part, ...coverage, service: { opacity, ...service } })),
    ...selection,
  ]
}

/** Leaves out the sides that are at the map's edge, because the paper may show more than the screen. */
function clipOf({ x, y, width, height }: Rect, map: CorvaneMap): PrintedLayer['clip'] {
  const { xmin, xmax, ymax } = moveToPrintedWorld(map)
  const pixelSize = (xmax - xmin) / map.width
  return {
    ...(x > 0 && { xmin: xmin + x * pixelSize }),
    ...(y + height < map.height && { ymin: ymax - (y + height) * pixelSize }),
    ...(x + width < map.width && { xmax: xmin + (x + width) * pixelSize }),
    ...(y > 0 && { ymax: ymax - y * pixelSize }),
  }
}

/** The part of the map for which the page has the layer's content, if that isn't everything. */
function getCoverage(layer: Layer, map: CorvaneMap, isImage: boolean): Pick<PrintedLayer, 'covered'> {
  const { isLoadedByView, isLoadedAtOnce } = layer as Layer &
    Partial<Pick<FeatureLayer, 'isLoadedByView' | 'isLoadedAtOnce'>>
  const { fullExtent } = layer
  const isComplete =
    fullExtent?.spatialReference.equals(map.spatialReference) && map.extent.contains(fullExtent)
  if (isComplete || !(isImage || (isLoadedByView && !isLoadedAtOnce))) return {}
  return { covered: moveToPrintedWorld(map).toJson() }
}

/** Whether a layer should be visible on the paper, although nothing of it can be sent. */
function isMissing(layer: Layer, scale: number, isImage: boolean): boolean {
  if (!layer.isVisibleAtScale(scale)) return false
  if (layer.suspended) return !!layer.url
  return isImage && (layer._getNodes().length > 0 || !!layer.drawingError)
}

/** Moves an extent, by default that of the whole map, to the copy of the world that is printed. */
export function moveToPrintedWorld(
  { extent: mapExtent, visibleExtent }: CorvaneMap,
  extent = mapExtent,
): Extent {
  return extent.offset(moveToMainWorld(visibleExtent).xmin - visibleExtent.xmin, 0)
}

/** Selected features whose symbol isn't the renderer's. */
function getHighlightedFeatures(layer: FeatureLayer): Graphic[] {
  const { renderer } = layer
  return layer
    .getSelectedFeatures()
    .filter((graphic) => layer._getSymbol(graphic) !== renderer?.getSymbol(graphic))
}

/** The layer's URL, with a token if its server needs one. Null if the print service must not get that token. */
function getServiceAccess(
  { url, description }: PrintSource,
  printerUrl: string,
): Partial<PrintedLayer> | null {
  const credential = kernel.id.findCredential(url)
  const { path, query } = urlToObject(url)
  const token = credential?.token ?? query?.['token']
  const isShared = credential
    ? kernel.id.findCredential(printerUrl) === credential
    : belongsTo(printerUrl, url)
  if (token && !isShared) return null
  const authorization = token ? { token } : {}
  if (description.type === 'WebTiledLayer') return { templateUrl: url, ...authorization }
  if (description.type === 'VectorTileLayer') return { styleUrl: url, ...authorization }
  // A WMS may need the parameters in its URL.
  return { url: parseUrl(description.type === 'WMS' ? url : path)!.href, ...authorization }
}

/** An image of what the map shows of a layer, if a print service can't draw it. */
function takeLayerSnapshot(layer: Layer, map: CorvaneMap): Partial<PrintedLayer> | null {
  const nodes = layer._getNodes()
  if (!nodes.length) return null
  const snapshot = takeSnapshot(map, nodes)
  try {
    const imageData = snapshot.toDataURL('image/png').replace(/^[^,]*,/, '')
    return { type: 'image', imageData, contentType: 'image/png', extent: moveToPrintedWorld(map).toJson() }
  } catch {
    // Images from other hosts can be shown, but not read.
    return null
  }
}

export function toLegendEntry(layer: Layer): LegendEntry {
  const { layerInfos, visibleLayers } = layer as Layer &
    Partial<Pick<OrluneDynamicMapServiceLayer, 'layerInfos' | 'visibleLayers'>>
  const isService = layer.kind === 'mapService'
  return { id: layer.id, ...(isService && { subLayerIds: visibleLayers ?? getVisibleLayerIds(layerInfos!) }) }
}
