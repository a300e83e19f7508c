import type { SKRSContext2D } from '@napi-rs/canvas'
import { defaultSizes } from '../../../rules/drawing/symbols'
import { weigherBySize } from '../../../rules/drawing/variables'
import type { DescribedFields } from '../../../rules/fields/codeName'
import placeNames from '../../../rules/labels/placeNames'
import readLabel from '../../../rules/labels/readLabel'
import type { LocaleOptions } from '../../../rules/texts/formats'
import type { View } from '../readMap'
import Labels from './Labels'
import paintDots from './paintDots'
import paintFaintly from './paintFaintly'
import paintHeat from './paintHeat'
import unpack, { type Records } from './records'
import symbolsBy, { symbolsOf, weightOf } from './rendering'
import type { Shape } from './shapes'
import Symbols from './symbols'
import Turn from './Turn'
import type { Attributes, DrawingInfo, LabelClass, MapSymbol } from './types'

/** Everything needed to draw a layer. It can be sent to another thread. */
export interface ReadLayer {
  drawingInfo: DrawingInfo
  /** Describes the layer's fields, if it has labels. */
  described: DescribedFields
  localeOptions: LocaleOptions
  hasPoints: boolean
  /** Whether features are drawn in their own order, instead of with the largest on top. */
  isInOrder?: boolean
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

interface Name {
  label: LabelClass
  textOf(attributes: Attributes): string
}

/** The features of a layer that were drawn, and the labels that belong to them. */
export interface DrawnLayer {
  features: Feature[]
  names: Name[]
}

/** Draws layers above each other, and then the labels of all of them. The list starts with the topmost layer. */
export default async function paintLayers(
  context: SKRSContext2D,
  view: View,
  layers: ReadLayer[],
): Promise<void> {
  await paintTexts(context, view, await paintShapes(context, view, layers))
}

/** Draws everything except labels. Returns what was drawn, starting with the bottom layer. */
export async function paintShapes(
  context: SKRSContext2D,
  view: View,
  layers: ReadLayer[],
): Promise<DrawnLayer[]> {
  const point = view.dpi / 72
  const drawn: DrawnLayer[] = []
  for (const layer of layers.toReversed()) {
    const { transparency } = layer.drawingInfo
    const features = featuresOf(layer, view)
    const paint = async (on: SKRSContext2D) => {
      const { renderer } = layer.drawingInfo
      if (renderer!.type === 'heatmap') return paintHeat(on, view, features, renderer!)
      await drawFeatures(features, layer.drawingInfo, new Symbols(on, point))
      if (renderer!.type === 'dotDensity') paintDots(on, view, features, renderer!)
    }
    if (transparency) await paintFaintly(context, view, 1 - transparency / 100, paint)
    else await paint(context)
    drawn.push({ features, names: namesOf(layer) })
  }
  return drawn
}

/** Draws the labels of all layers, so that none overlap. */
export async function paintTexts(context: SKRSContext2D, view: View, drawn: DrawnLayer[]): Promise<void> {
  const point = view.dpi / 72
  const symbols = new Symbols(context, point)
  const ground = { width: view.width, height: view.height, fineness: view.dpi / 96 }
  const labels = new Labels(symbols, (text) => context.measureText(text).width, ground)
  // The topmost layer's labels are placed first, and in each layer those with the greatest size or weight. They can
  // cover smaller markers.
  const turn = new Turn()
  for (const { features, names } of drawn.toReversed()) {
    if (!names.length) continue
    const placedIn = ({ shape, symbol }: Feature) => ({ ...shape, reach: reachOf(symbol) * point })
    const largest = features.sort((a, b) => b.size - a.size || b.weight - a.weight)
    const work = placeNames(
      labels.taken,
      largest,
      names,
      ({ size }) => size,
      (feature) => labels.markerOf(placedIn(feature)),
      ({ label, textOf }, feature, takeRoom) =>
        labels.add(label, textOf(feature.attributes), placedIn(feature), takeRoom),
    )
    for (const _ of work) if (turn.isOver) await turn.rest()
  }
  labels.draw(context)
}

function namesOf({ drawingInfo, described, localeOptions }: ReadLayer): Name[] {
  return (drawingInfo.labelingInfo ?? []).flatMap((label) => {
    try {
      return { label, textOf: readLabel(label, described, localeOptions) }
    } catch {
      // If a label class has an unreadable condition, the other labels are still drawn.
      return []
    }
  })
}

async function drawFeatures(features: Feature[], { renderer }: DrawingInfo, symbols: Symbols) {
  const own = features.flatMap(({ ownSymbol }) => ownSymbol ?? [])
  await symbols.prepare([...symbolsOf(renderer!), ...own])
  const turn = new Turn()
  for (const { symbol, shape } of features) {
    symbols.draw(symbol, shape)
    if (turn.isOver) await turn.rest()
  }
}

function featuresOf(
  { drawingInfo: { renderer }, hasPoints, isInOrder, worlds }: ReadLayer,
  view: View,
): Feature[] {
  const weigh = weigherBySize(renderer!, renderer!.classBreakInfos)
  const features: Feature[] = []
  const symbolOf = symbolsBy(renderer!, view.scale)
  const [across, down] = [view.width / (view.box[2] - view.box[0]), view.height / (view.box[3] - view.box[1])]
  for (const { shift, records } of worlds) {
    const [left, top] = [view.box[0] - shift, view.box[3]]
    for (const { attributes, ownSymbol, shape } of unpack(records, (x, y) => [
      (x - left) * across,
      (top - y) * down,
    ])) {
      const symbol = ownSymbol ?? symbolOf(attributes)
      if (!symbol) continue
      const weight = isInOrder
        ? (reachOf(symbol) * view.dpi) / 72 + widthOf(shape)
        : (weightOf(renderer!, attributes) ?? reachOf(symbol))
      const size = hasPoints ? (weigh?.({ attributes }) ?? reachOf(symbol)) : 0
      features.push({ attributes, symbol, ownSymbol, weight, size, shape })
    }
  }
  // Large towns are drawn on top of the small ones around them.
  if (hasPoints && !isInOrder && !features.some(({ ownSymbol }) => ownSymbol))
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
export function reachOf(symbol: MapSymbol): number {
  if (symbol.type === 'corvaneSMS')
    return (symbol.size ?? defaultSizes.marker) / 2 + (symbol.outline?.width ?? 0) / 2
  if (symbol.type === 'corvanePMS')
    return Math.max(symbol.width ?? defaultSizes.picture, symbol.height ?? 0) / 2
  return symbol.type === 'corvaneSLS' ? (symbol.width ?? defaultSizes.line) / 2 : 1
}
