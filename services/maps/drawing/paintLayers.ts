import type { SKRSContext2D } from '@napi-rs/canvas'
import { defaultSizes } from '../../../rules/drawing/symbols'
import { createWeightFunction } from '../../../rules/drawing/variables'
import type { DescribedFields } from '../../../rules/fields/getCodedValueName'
import placeLabels from '../../../rules/labels/placeLabels'
import readLabel from '../../../rules/labels/readLabel'
import type { LocaleOptions } from '../../../rules/texts/formats'
import type { View } from '../readMap'
import Labels from './Labels'
import paintDots from './paintDots'
import paintHeat from './paintHeat'
import paintWithOpacity from './paintWithOpacity'
import unpack, { type Records } from './records'
import createSymbolFinder, { symbolsOf, weightOf } from './rendering'
import type { Shape } from './shapes'
import Symbols from './symbols'
import TimeSlice from './TimeSlice'
import type { Attributes, DrawingInfo, LabelClass, MapSymbol } from './types'

/** Everything needed to draw a layer. It can be sent to another thread. */
export interface LoadedLayer {
  drawingInfo: DrawingInfo
  /** Describes the layer's fields, if it has labels. */
  fieldInfo: DescribedFields
  localeOptions: LocaleOptions
  hasPoints: boolean
  /** Whether features are drawn in their own order, instead of with the largest on top. */
  keepsOrder?: boolean
  /** For each visible copy of the world, how far it is shifted from the original one, and its records. */
  worlds: { shift: number; records: Records }[]
}

interface Feature {
  attributes: Attributes
  shape: Shape
  symbol: MapSymbol
  ownSymbol?: MapSymbol
  /** The value that the renderer shows, or else the symbol's size. The heaviest features are labeled first. */
  weight: number
  /** The value that the marker's size stands for, or else that size. Labels can cover markers with smaller values. */
  size: number
}

interface LoadedLabelClass {
  labelClass: LabelClass
  textOf(attributes: Attributes): string
}

/** The features of a layer that were drawn, and the labels that belong to them. */
export interface DrawnLayer {
  features: Feature[]
  labelClasses: LoadedLabelClass[]
}

/** Draws layers above each other, and then the labels of all of them. The list starts with the topmost layer. */
export default async function paintLayers(
  context: SKRSContext2D,
  view: View,
  layers: LoadedLayer[],
): Promise<void> {
  await paintLabels(context, view, await paintShapes(context, view, layers))
}

/** Draws everything except labels. Returns what was drawn, starting with the bottom layer. */
export async function paintShapes(
  context: SKRSContext2D,
  view: View,
  layers: LoadedLayer[],
): Promise<DrawnLayer[]> {
  const pixelsPerPoint = view.dpi / 72
  const drawnLayers: DrawnLayer[] = []
  for (const layer of layers.toReversed()) {
    const { transparency } = layer.drawingInfo
    const features = featuresOf(layer, view)
    const paint = async (target: SKRSContext2D) => {
      const { renderer } = layer.drawingInfo
      if (renderer!.type === 'heatmap') return paintHeat(target, view, features, renderer!)
      await drawFeatures(features, layer.drawingInfo, new Symbols(target, pixelsPerPoint))
      if (renderer!.type === 'dotDensity') paintDots(target, view, features, renderer!)
    }
    if (transparency) await paintWithOpacity(context, view, 1 - transparency / 100, paint)
    else await paint(context)
    drawnLayers.push({ features, labelClasses: loadLabelClasses(layer) })
  }
  return drawnLayers
}

/** Draws the labels of all layers, so that none overlap. */
export async function paintLabels(
  context: SKRSContext2D,
  view: View,
  drawnLayers: DrawnLayer[],
): Promise<void> {
  const pixelsPerPoint = view.dpi / 72
  const symbols = new Symbols(context, pixelsPerPoint)
  const surface = { width: view.width, height: view.height, pixelRatio: view.dpi / 96 }
  const labels = new Labels(symbols, (text) => context.measureText(text).width, surface)
  // The topmost layer's labels are placed first, and in each layer those with the greatest size or weight. They can
  // cover smaller markers.
  const timeSlice = new TimeSlice()
  for (const { features, labelClasses } of drawnLayers.toReversed()) {
    if (!labelClasses.length) continue
    const withRadius = ({ shape, symbol }: Feature) => ({
      ...shape,
      markerRadius: radiusOf(symbol) * pixelsPerPoint,
    })
    const byImportance = features.sort((a, b) => b.size - a.size || b.weight - a.weight)
    const placement = placeLabels(
      labels.occupied,
      byImportance,
      labelClasses,
      ({ size }) => size,
      (feature) => labels.markerOf(withRadius(feature)),
      ({ labelClass, textOf }, feature, reserveSpace) =>
        labels.add(labelClass, textOf(feature.attributes), withRadius(feature), reserveSpace),
    )
    for (const _ of placement) if (timeSlice.isOver) await timeSlice.pause()
  }
  labels.draw(context)
}

function loadLabelClasses({ drawingInfo, fieldInfo, localeOptions }: LoadedLayer): LoadedLabelClass[] {
  return (drawingInfo.labelingInfo ?? []).flatMap((label) => {
    try {
      return { labelClass: label, textOf: readLabel(label, fieldInfo, localeOptions) }
    } catch {
      // If a label class has an unreadable condition, the other labels are still drawn.
      return []
    }
  })
}

async function drawFeatures(features: Feature[], { renderer }: DrawingInfo, symbols: Symbols) {
  const ownSymbols = features.flatMap(({ ownSymbol }) => ownSymbol ?? [])
  await symbols.prepare([...symbolsOf(renderer!), ...ownSymbols])
  const timeSlice = new TimeSlice()
  for (const { symbol, shape } of features) {
    symbols.draw(symbol, shape)
    if (timeSlice.isOver) await timeSlice.pause()
  }
}

function featuresOf(
  { drawingInfo: { renderer }, hasPoints, keepsOrder, worlds }: LoadedLayer,
  view: View,
): Feature[] {
  const weigh = createWeightFunction(renderer!, renderer!.classBreakInfos)
  const features: Feature[] = []
  const symbolOf = createSymbolFinder(renderer!, view.scale)
  const [xScale, yScale] = [
    view.width / (view.box[2] - view.box[0]),
    view.height / (view.box[3] - view.box[1]),
  ]
  for (const { shift, records } of worlds) {
    const [left, top] = [view.box[0] - shift, view.box[3]]
    for (const { attributes, ownSymbol, shape } of unpack(records, (x, y) => [
      (x - left) * xScale,
      (top - y) * yScale,
    ])) {
      const symbol = ownSymbol ?? symbolOf(attributes)
      if (!symbol) continue
      const weight = keepsOrder
        ? (radiusOf(symbol) * view.dpi) / 72 + widthOf(shape)
        : (weightOf(renderer!, attributes) ?? radiusOf(symbol))
      const size = hasPoints ? (weigh?.({ attributes }) ?? radiusOf(symbol)) : 0
      features.push({ attributes, symbol, ownSymbol, weight, size, shape })
    }
  }
  // Large towns are drawn on top of the small ones around them.
  if (hasPoints && !keepsOrder && !features.some(({ ownSymbol }) => ownSymbol))
    features.sort((a, b) => a.weight - b.weight)
  return features
}

function widthOf({ kind, lines }: Shape): number {
  if (kind === 'point') return 0
  let [left, right] = [Infinity, -Infinity]
  for (const line of lines) {
    for (let i = 0; i < line.length; i += 2) {
      left = Math.min(left, line[i])
      right = Math.max(right, line[i])
    }
  }
  return right - left
}

/** How far a symbol extends from its location, in points. */
export function radiusOf(symbol: MapSymbol): number {
  if (symbol.type === 'corvaneSMS')
    return (symbol.size ?? defaultSizes.marker) / 2 + (symbol.outline?.width ?? 0) / 2
  if (symbol.type === 'corvanePMS')
    return Math.max(symbol.width ?? defaultSizes.picture, symbol.height ?? 0) / 2
  return symbol.type === 'corvaneSLS' ? (symbol.width ?? defaultSizes.line) / 2 : 1
}
