import { stripHTML } from 'toolkit/html'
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
import type { LegendEntry, PrintedLayer } from './definition'
import plainSymbols from './plainSymbols'

export interface Wish {
  map: CorvaneMap
  /** By which the sizes that change with the scale are drawn. */
  scale: number
  showLabels: boolean
  /** The address of the print service. */
  printer: string
}

/** Those that are on, the bottom one first; paper may have another scale, so those that the scale hides, too. */
export function shownLayers({ layers, graphics }: CorvaneMap): Layer[] {
  return [...layers, graphics].filter((layer) => {
    const isOff = layer.suspended && layer.visibleAtMapScale
    return layer.loaded && layer.visible && !isOff
  })
}

/** A layer as it travels to the print service, with what is selected in it on top; nothing where nothing shows. */
export default function printedLayers(layer: Layer, wish: Wish): PrintedLayer[] {
  const { id, opacity, minScale, maxScale, copyright, timeInfo, useMapTime } = layer
  const title = layer.title ?? layer.name
  const common = {
    ...{ id, ...(title && { title }), opacity, minScale, maxScale },
    ...(copyright && { copyright: stripHTML(copyright) }),
    ...(timeInfo && !useMapTime && { timeAnimation: false }),
  }
  const isPicture = (layer as Layer & Partial<Pick<GraphicsLayer, '_shownRenderer'>>)._shownRenderer
    ?.isPicture
  const source = isPicture ? null : layer._printSource(wish.showLabels)
  if (source?.description.visibleLayers?.length === 0) return []
  const way = source && wayTo(source, wish.printer)
  const ofPage = (graphics?: Graphic[]) => {
    const featureCollection = collectionOf(layer as GraphicsLayer, wish, graphics)
    return featureCollection.layers.length ? [{ ...common, featureCollection }] : []
  }
  if (way) {
    const marked = layer.isGraphicsLayer ? ofPage(markedIn(layer as FeatureLayer)) : []
    return [
      { ...common, ...plainSymbols(source.description), ...way },
      ...marked.map((part) => ({ ...part, id: `${id}_selection` })),
    ]
  }
  if (layer.isGraphicsLayer && !isPicture) return ofPage()
  const picture = layer.suspended ? null : asSeen(layer, wish.map)
  // The picture is as faint as the layer already.
  return picture ? [{ ...common, opacity: 1, ...picture }] : []
}

/** Selected features that have another symbol than the others. */
function markedIn(layer: FeatureLayer): Graphic[] {
  const { renderer } = layer
  return layer
    .getSelectedFeatures()
    .filter((graphic) => layer._getSymbol(graphic) !== renderer?.getSymbol(graphic))
}

/** The address, with a token where the server needs one; none if that token isn't made for the print service. */
function wayTo({ address, description }: PrintSource, printer: string): Partial<PrintedLayer> | null {
  const credential = kernel.id.findCredential(address)
  const { path, query } = urlToObject(address)
  const token = credential?.token ?? query?.['token']
  const isShared = credential ? kernel.id.findCredential(printer) === credential : belongsTo(printer, address)
  if (token && !isShared) return null
  const sent = token ? { token } : {}
  if (description.type === 'WebTiledLayer') return { templateUrl: address, ...sent }
  if (description.type === 'VectorTileLayer') return { styleUrl: address, ...sent }
  // A WMS may need what stands in its address.
  return { url: absolute(description.type === 'WMS' ? address : path)!.href, ...sent }
}

/** A layer that nobody else can draw, as a picture of what the map shows of it. */
function asSeen(layer: Layer, map: CorvaneMap): Partial<PrintedLayer> | null {
  const nodes = layer._getNodes()
  if (!nodes.length) return null
  const picture = pictureOf(map, nodes)
  try {
    const imageData = picture.toDataURL('image/png').replace(/^[^,]*,/, '')
    return { type: 'image', imageData, contentType: 'image/png', extent: map.extent.toJson() }
  } catch {
    // Pictures of other hosts may be looked at, but not be read.
    console.warn(`The layer "${layer.id}" can't be printed: its server lets nobody read its pictures.`)
    return null
  }
}

/** How the legend lists a layer. */
export function legendEntry(layer: Layer): LegendEntry {
  const { layerInfos, visibleLayers } = layer as Layer &
    Partial<Pick<OrluneDynamicMapServiceLayer, 'layerInfos' | 'visibleLayers'>>
  const isService = layer.kind === 'mapService'
  return { id: layer.id, ...(isService && { subLayerIds: visibleLayers ?? shownLeaves(layerInfos!) }) }
}
