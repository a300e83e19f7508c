import { stripHTML } from 'toolkit/html'
import { subjectOf } from '../../controls/legend/titles'
import type Extent from '../../geometry/Extent'
import type Rect from '../../geometry/Rect'
import { inOneWorld } from '../../geometry/worlds'
import type Graphic from '../../graphic'
import { belongsTo } from '../../identity/servers'
import kernel from '../../kernel'
import type FeatureLayer from '../../layers/FeatureLayer'
import type GraphicsLayer from '../../layers/GraphicsLayer'
import { shownLeaves } from '../../layers/LayerInfo'
import type Layer from '../../layers/layer'
import type { PrintSource } from '../../layers/layer'
import type OrluneDynamicMapServiceLayer from '../../layers/OrluneDynamicMapServiceLayer'
import type CorvaneMap from '../../map'
import pictureOf from '../../map/pictureOf'
import { absolute, urlToObject } from '../../urlUtils'
import collectionOf from './collectionOf'
import type { LegendEntry, PrintedCollection, PrintedLayer } from './definition'
import plainSymbols from './plainSymbols'
import withClassNames from './withClassNames'

export interface Wish {
  map: CorvaneMap
  /** The scale for sizes that depend on it. */
  scale: number
  showLabels: boolean
  /** The URL of the print service. */
  printer: string
  /** Collects the names of layers that can't be sent. */
  missing: string[]
}

/**
 * The layers that are turned on, the bottom one first. Those that are hidden at the map's scale are included, because
 * the paper may have another scale.
 */
export function shownLayers({ _drawnLayers, graphics, _marks }: CorvaneMap): Layer[] {
  return [..._drawnLayers, graphics, ..._marks].filter((layer) => {
    const isOff = layer.suspended && layer.visibleAtMapScale
    return layer.loaded && layer.visible && !isOff
  })
}

/** The names of layers that the map should show, but hasn't loaded. */
export function unreadLayers(map: CorvaneMap): string[] {
  const waiting = map.layers.filter(({ loaded, visible }) => visible && !loaded)
  return [...new Set([...map._missingLayers(), ...waiting.map(({ id, title }) => title || id)])]
}

/** A layer in the format of print services, with its selected features on top. Empty if there is nothing to show. */
export default function printedLayers(layer: Layer, wish: Wish): PrintedLayer[] {
  const { id, opacity, minScale, maxScale, copyright, timeInfo, useMapTime } = layer
  const title = layer.title ?? layer.name
  const subject = layer.isGraphicsLayer && subjectOf(layer as FeatureLayer, wish.scale)
  const common = {
    id,
    ...(title && { title }),
    opacity,
    minScale,
    maxScale,
    ...(copyright && { copyright: stripHTML(copyright) }),
    ...(subject && { subject }),
    ...(layer.clip && { clip: clipOf(layer.clip, wish.map) }),
    ...(layer.isGraphicsLayer && (layer as GraphicsLayer)._isSketch && { isSketch: true }),
    ...(timeInfo && !useMapTime && { timeAnimation: false }),
  }
  const isPicture =
    !layer.isGraphicsLayer || !!(layer as GraphicsLayer)._rendererAt(wish.map.getScale())?.isPicture
  const source = layer._printSource(wish.showLabels, wish.scale)
  if (source?.description.visibleLayers?.length === 0) return []
  const { drawingInfo } = (source?.description['layerDefinition'] ??
    {}) as PrintedCollection['layerDefinition']
  if (drawingInfo?.renderer) {
    const own = layer as FeatureLayer
    drawingInfo.renderer = withClassNames(drawingInfo.renderer, own._rendererAt(wish.scale), own)
  }
  const way = source && wayTo(source, wish.printer)
  const service = way && { ...plainSymbols(source.description), ...way }
  const ofPage = (graphics?: Graphic[]) => {
    const featureCollection = collectionOf(layer as GraphicsLayer, wish, graphics)
    return featureCollection.layers.length ? [{ ...common, featureCollection }] : []
  }
  const marked =
    service && layer.isGraphicsLayer
      ? ofPage(markedIn(layer as FeatureLayer)).map((part) => ({ ...part, id: `${id}_selection` }))
      : []
  if (service && !source.isUncommon) return [{ ...common, ...service }, ...marked]

  const picture = isPicture && !layer.suspended ? asSeen(layer, wish.map) : null
  // The image already has the layer's opacity.
  const held: PrintedLayer[] = isPicture ? (picture ? [{ ...common, opacity: 1, ...picture }] : []) : ofPage()
  const covered = {
    ...coveredIn(layer, wish.map, isPicture),
    ...(layer.drawingError && { isIncomplete: true }),
  }
  if (!service) {
    if (!held.length && isLost(layer, wish.scale, isPicture)) {
      wish.missing.push(title || id)
      console.warn(`The layer "${id}" can't be printed because its images can't be read.`)
    }
    return held.map((part) => ({ ...part, ...covered }))
  }
  // Other print services print what the screen shows, but ours reads everything from the layer's service.
  if (!held.length) return [{ ...common, ...service }]
  return [...held.map((part) => ({ ...part, ...covered, service: { opacity, ...service } })), ...marked]
}

/** Leaves out the sides that are at the map's edge, because the paper may show more than the screen. */
function clipOf({ x, y, width, height }: Rect, map: CorvaneMap): PrintedLayer['clip'] {
  const { xmin, xmax, ymax } = onPaper(map)
  const pixel = (xmax - xmin) / map.width
  return {
    ...(x > 0 && { xmin: xmin + x * pixel }),
    ...(y + height < map.height && { ymin: ymax - (y + height) * pixel }),
    ...(x + width < map.width && { xmax: xmin + (x + width) * pixel }),
    ...(y > 0 && { ymax: ymax - y * pixel }),
  }
}

/** The part of the map for which the page has the layer's content, if that isn't everything. */
function coveredIn(layer: Layer, map: CorvaneMap, isPicture: boolean): Pick<PrintedLayer, 'covered'> {
  const { isReadByView, isReadWhole } = layer as Layer &
    Partial<Pick<FeatureLayer, 'isReadByView' | 'isReadWhole'>>
  const { fullExtent } = layer
  const isKnown = fullExtent?.spatialReference.equals(map.spatialReference) && map.extent.contains(fullExtent)
  if (isKnown || !(isPicture || (isReadByView && !isReadWhole))) return {}
  return { covered: onPaper(map).toJson() }
}

/** Whether a layer should be visible on the paper, although nothing of it can be sent. */
function isLost(layer: Layer, scale: number, isPicture: boolean): boolean {
  if (!layer.isVisibleAtScale(scale)) return false
  if (layer.suspended) return !!layer.url
  return isPicture && (layer._getNodes().length > 0 || !!layer.drawingError)
}

/** Moves an extent, by default that of the whole map, to the copy of the world that is printed. */
export function onPaper({ extent: whole, seenExtent }: CorvaneMap, extent = whole): Extent {
  return extent.offset(inOneWorld(seenExtent).xmin - seenExtent.xmin, 0)
}

/** Selected features whose symbol isn't the renderer's. */
function markedIn(layer: FeatureLayer): Graphic[] {
  const { renderer } = layer
  return layer
    .getSelectedFeatures()
    .filter((graphic) => layer._getSymbol(graphic) !== renderer?.getSymbol(graphic))
}

/** The layer's URL, with a token if its server needs one. Null if the print service must not get that token. */
function wayTo({ address, description }: PrintSource, printer: string): Partial<PrintedLayer> | null {
  const credential = kernel.id.findCredential(address)
  const { path, query } = urlToObject(address)
  const token = credential?.token ?? query?.['token']
  const isShared = credential ? kernel.id.findCredential(printer) === credential : belongsTo(printer, address)
  if (token && !isShared) return null
  const sent = token ? { token } : {}
  if (description.type === 'WebTiledLayer') return { templateUrl: address, ...sent }
  if (description.type === 'VectorTileLayer') return { styleUrl: address, ...sent }
  // A WMS may need the parameters in its URL.
  return { url: absolute(description.type === 'WMS' ? address : path)!.href, ...sent }
}

/** An image of what the map shows of a layer, if a print service can't draw it. */
function asSeen(layer: Layer, map: CorvaneMap): Partial<PrintedLayer> | null {
  const nodes = layer._getNodes()
  if (!nodes.length) return null
  const picture = pictureOf(map, nodes)
  try {
    const imageData = picture.toDataURL('image/png').replace(/^[^,]*,/, '')
    return { type: 'image', imageData, contentType: 'image/png', extent: onPaper(map).toJson() }
  } catch {
    // Images from other hosts can be shown, but not read.
    return null
  }
}

/** The legend's entry for a layer. */
export function legendEntry(layer: Layer): LegendEntry {
  const { layerInfos, visibleLayers } = layer as Layer &
    Partial<Pick<OrluneDynamicMapServiceLayer, 'layerInfos' | 'visibleLayers'>>
  const isService = layer.kind === 'mapService'
  return { id: layer.id, ...(isService && { subLayerIds: visibleLayers ?? shownLeaves(layerInfos!) }) }
}
