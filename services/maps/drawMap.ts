import { type Canvas, createCanvas, type SKRSContext2D } from '@napi-rs/canvas'
import type { ChosenLayer } from './chooseLayers'
import { isInRange } from './chooseLayers'
import Labels, { labelFields } from './drawing/Labels'
import symbolFor, { fieldsOf, symbolsOf, weightField, weightOf } from './drawing/rendering'
import { readShape, type Shape, shapeOf } from './drawing/shapes'
import Symbols from './drawing/symbols'
import type { Attributes, DrawingInfo, LabelClass, MapSymbol } from './drawing/types'
import type { DrawnRow, ReadFeatures } from './readFeatures'
import { type Box, type View, worldOf } from './readMap'

export interface Picture {
  view: View
  /** The topmost first. */
  layers: ChosenLayer[]
  /** From and to, in milliseconds. */
  time?: [number | null, number | null]
  background?: string
}

interface Feature {
  attributes: Attributes
  shape: Shape
  symbol: MapSymbol
  ownSymbol?: MapSymbol
  /** What its renderer counts, or else its symbol's size. */
  weight: number
}

export default async function drawMap(picture: Picture, read: ReadFeatures): Promise<Canvas> {
  const { view, background } = picture
  const canvas = createCanvas(view.width, view.height)
  const context = canvas.getContext('2d')
  if (background) {
    context.fillStyle = background
    context.fillRect(0, 0, view.width, view.height)
  }
  await paintMap(context, picture, read)
  return canvas
}

/** Draws layers one above the other, and the texts of all of them at last. */
export async function paintMap(
  context: SKRSContext2D,
  { view, layers, time }: Picture,
  read: ReadFeatures,
): Promise<void> {
  const point = view.dpi / 72
  const symbols = new Symbols(context, point)
  const labels = new Labels(symbols, (text) => context.measureText(text).width, view.width, view.height)
  const drawn: { features: Feature[]; classes: LabelClass[] }[] = []
  for (const chosen of layers.toReversed()) {
    const { renderer, labelingInfo, transparency } = chosen.drawingInfo
    const classes = (labelingInfo ?? []).filter(({ minScale, maxScale }) =>
      isInRange(view.scale, minScale, maxScale),
    )
    if (!renderer) continue
    const features = await featuresOf(chosen, view, time, read)
    if (transparency) {
      const sheet = createCanvas(view.width, view.height)
      await drawFeatures(features, chosen.drawingInfo, new Symbols(sheet.getContext('2d'), point))
      context.globalAlpha = 1 - transparency / 100
      context.drawImage(sheet, 0, 0)
      context.globalAlpha = 1
    } else await drawFeatures(features, chosen.drawingInfo, symbols)
    drawn.push({ features, classes })
  }
  // The topmost layer's texts take their places first, in each layer those of what weighs most; they may
  // cover what weighs less.
  for (const { features, classes } of drawn.toReversed()) {
    for (const { attributes, shape, symbol } of features.sort((a, b) => b.weight - a.weight)) {
      const reach = reachOf(symbol) * point
      if (shape.kind === 'point') labels.keepFree(shape, reach)
      for (const label of classes) labels.add(label, attributes, shape, reach)
    }
  }
  labels.draw(context)
}

async function drawFeatures(features: Feature[], { renderer }: DrawingInfo, symbols: Symbols) {
  const own = features.flatMap(({ ownSymbol }) => ownSymbol ?? [])
  await symbols.prepare([...symbolsOf(renderer!), ...own])
  for (const { symbol, shape } of features) symbols.draw(symbol, shape)
}

async function featuresOf(
  chosen: ChosenLayer,
  view: View,
  time: Picture['time'],
  read: ReadFeatures,
): Promise<Feature[]> {
  const { renderer, labelingInfo } = chosen.drawingInfo
  const fields = [...fieldsOf(renderer!), ...(labelingInfo ?? []).flatMap(labelFields)]
  const margin = marginOf(chosen.drawingInfo) * (view.dpi / 72)
  const features: Feature[] = []
  let last: { box: Box; rows: DrawnRow[] } | undefined
  for (const { box, shift } of worldsOf(grown(view, margin), view)) {
    const [left, top] = [view.box[0] - shift, view.box[3]]
    const [across, down] = [
      view.width / (view.box[2] - view.box[0]),
      view.height / (view.box[3] - view.box[1]),
    ]
    const toPixels = (x: number, y: number): [number, number] => [(x - left) * across, (top - y) * down]
    // Between two others a world is always whole.
    const rows =
      last?.box.join() === box.join()
        ? last.rows
        : await read(chosen, {
            box,
            srid: view.reference.srid,
            fields,
            weight: weightField(renderer!),
            time,
            // Of the screen: finer print doesn't make a map fuller.
            pixel: Math.max(1, view.dpi / 96) / across,
          })
    last = { box, rows }
    for (const { attributes, geometry, symbol: ownSymbol } of rows) {
      const symbol = ownSymbol ?? symbolFor(renderer!, attributes)
      if (!symbol) continue
      const weight = weightOf(renderer!, attributes) ?? reachOf(symbol)
      const shape =
        geometry instanceof Uint8Array ? readShape(geometry, toPixels) : shapeOf(geometry, toPixels)
      features.push({ attributes, symbol, ownSymbol, weight, shape })
    }
  }
  // Large towns lie above the small ones around them.
  if (chosen.layer.geometryType === 'corvaneGeometryPoint' && !features.some(({ ownSymbol }) => ownSymbol))
    features.sort((a, b) => a.weight - b.weight)
  return features
}

/** How far a symbol reaches out of its place, in points. */
function reachOf(symbol: MapSymbol): number {
  if (symbol.type === 'corvaneSMS') return (symbol.size ?? 8) / 2 + (symbol.outline?.width ?? 0) / 2
  if (symbol.type === 'corvanePMS') return Math.max(symbol.width ?? 16, symbol.height ?? 16) / 2
  return symbol.type === 'corvaneSLS' ? (symbol.width ?? 1) / 2 : 1
}

/** What lies a little outside the picture still reaches into it with its symbol, if that isn't enormous. */
function marginOf({ renderer }: DrawingInfo): number {
  const sizes = (renderer?.visualVariables ?? []).flatMap(({ minSize, maxSize, stops }) => [
    minSize ?? 0,
    maxSize ?? 0,
    ...(stops ?? []).map(({ size }) => size ?? 0),
  ])
  const reaches = symbolsOf(renderer!).map((symbol) => (symbol ? reachOf(symbol) : 0))
  return Math.min(200, Math.max(2, ...sizes, ...reaches))
}

function grown({ box, width }: View, pixels: number): Box {
  const margin = (pixels * (box[2] - box[0])) / width
  return [box[0] - margin, box[1] - margin, box[2] + margin, box[3] + margin]
}

/** Beyond the date line the world begins again: the parts of each of its rounds that a box shows. */
function worldsOf(box: Box, { reference }: View): { box: Box; shift: number }[] {
  const round = worldOf(reference)
  if (!round) return [{ box, shift: 0 }]
  const worlds: { box: Box; shift: number }[] = []
  for (
    let turn = Math.floor((box[0] + round / 2) / round);
    turn <= Math.floor((box[2] + round / 2) / round);
    turn++
  ) {
    const left = Math.max(box[0] - turn * round, -round / 2)
    const right = Math.min(box[2] - turn * round, round / 2)
    if (right > left) worlds.push({ box: [left, box[1], right, box[3]], shift: turn * round })
  }
  return worlds
}
