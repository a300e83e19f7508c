import type { EventsKey } from 'ol/events'
import EngineLayer from 'ol/layer/Layer'
import type { FrameState } from 'ol/Map'
import { unByKey } from 'ol/Observable'
import Source from 'ol/source/Source'
import { createWeightFunction } from 'rules/drawing/variables'
import CollisionIndex from 'rules/labels/CollisionIndex'
import findLabelSpots, {
  boxOf,
  markerBox,
  type ProjectedFeature,
  type Spot,
} from 'rules/labels/findLabelSpots'
import placeLabels, { maxReservedMarkers, type ReserveSpace } from 'rules/labels/placeLabels'
import readLabel from 'rules/labels/readLabel'
import type Handle from 'toolkit/Handle'
import { locale } from 'toolkit/i18n'
import Color from '../../Color'
import { isInScale } from '../../geometry/scaleUtils'
import { worldWidth } from '../../geometry/worlds'
import type CorvaneMap from '../../map'
import type ClassBreaksRenderer from '../../renderers/ClassBreaksRenderer'
import TextSymbol from '../../symbols/TextSymbol'
import type DrawnShape from '../drawing/DrawnShape'
import { type Frame, findWorldOffsets, frameOf, isSame, toPixel } from '../drawing/Frame'
import type { Mark } from '../drawing/marks'
import Surface from '../drawing/Surface'
import { textMark } from '../drawing/texts'
import type FeatureLayer from '../FeatureLayer'
import type GraphicsLayer from '../GraphicsLayer'
import { createClassName } from '../layer'
import type LabelClassJSON from './LabelClassJSON'

/** Above all layers except those that the user draws on. */
const topZIndex = 1e5
/** The label image is this many times as wide and high as the map, so that panning reveals finished labels. */
const imageScale = 1.3
/** Milliseconds between two images while the map moves or layers load. */
const minInterval = 250
/** Milliseconds of each frame that drawing may take. A moving map needs most of them itself. */
const frameBudgets = { moving: 3, resting: 12 }
/** How many features are processed before the generator yields. */
const batchSize = 10
/** How many features of a view are considered, the largest first. There is never room for more labels. */
const maxFeatures = maxReservedMarkers

interface Label extends Spot {
  mark: Mark
}

/** A label class, prepared for labeling features. */
interface PreparedClass {
  label: LabelClassJSON
  symbol: TextSymbol
  symbolKey: string
  textOf: ReturnType<typeof readLabel>
}

interface Candidate {
  shape: DrawnShape
  shift: number
  weight: number
}

const instances = new WeakMap<CorvaneMap, MapLabels>()

/**
 * Labels the features of all layers that the page draws itself, without overlaps. The image of all labels moves with
 * the map, and the next one is drawn a little in each frame.
 */
export default class MapLabels {
  #layers = new Map<FeatureLayer, EventsKey[]>()
  #container = document.createElement('div')
  #current = new Surface(true)
  #next = new Surface(true)
  #task: Generator<void> | null = null
  #engineLayer: EngineLayer
  /** Tells the engine whether the drawing is still incomplete. */
  #source = new Source({})
  #isMoving = false
  #isStale = true
  #startedAt = 0
  #timer = 0
  #marks = new Map<string, Mark | null>()

  static of(map: CorvaneMap): MapLabels {
    const labels = instances.get(map) ?? new MapLabels(map)
    instances.set(map, labels)
    return labels
  }

  private constructor(private map: CorvaneMap) {
    this.#container.className = createClassName('corvaneLabels')
    this.#container.style.cssText = 'position: absolute; inset: 0; overflow: hidden; pointer-events: none'
    this.#engineLayer = new EngineLayer({
      zIndex: topZIndex,
      source: this.#source,
      render: (state) => {
        this.#render(state)
        return this.#container
      },
    })
  }

  /** Keeps labels below anything that the user has drawn above the labeled layers. */
  #updateZIndex(): void {
    const { map } = this
    const layers = map.graphicsLayerIds.map((id) => map.getLayer(id) as GraphicsLayer)
    const topIndex = layers.findLastIndex((layer) => this.#layers.has(layer as unknown as FeatureLayer))
    const sketchLayer = layers.find((layer, index) => index > topIndex && layer._isSketch)
    this.#engineLayer.setZIndex(sketchLayer ? sketchLayer.engineLayer.getZIndex()! - 0.5 : topZIndex)
  }

  /** Labels a layer's features while the layer is visible, until the handle is removed. */
  add(layer: FeatureLayer): Handle {
    if (!this.#layers.size) this.map.engineMap.addLayer(this.#engineLayer)
    const expire = () => {
      this.#isStale = true
      this.#engineLayer.changed()
    }
    const keys = [layer.engineLayer.on('change', expire), layer.engineLayer.on('propertychange', expire)]
    this.#layers.set(layer, keys)
    expire()
    return {
      remove: () => {
        unByKey(keys)
        if (this.#layers.get(layer) !== keys) return
        this.#layers.delete(layer)
        expire()
        if (this.#layers.size) return
        this.#stop()
        this.map.engineMap.removeLayer(this.#engineLayer)
      },
    }
  }

  #render({ viewHints }: FrameState): void {
    this.#updateZIndex()
    const { engineMap, wrapAround180, spatialReference } = this.map
    const frame = frameOf(engineMap, wrapAround180 ? worldWidth(spatialReference) : 0)
    const target = enlarge(frame)
    this.#isMoving = viewHints.some((hint) => hint > 0)
    const isGoodEnough = ({ drawnFrame }: Surface) =>
      !!drawnFrame && (this.#isMoving || isSame(drawnFrame, target))
    const isNeeded = this.#task
      ? !isGoodEnough(this.#next)
      : this.#isStale || !isGoodEnough(this.#current) || !this.#current.covers(frame)
    if (isNeeded) {
      const delay = this.#current.drawnFrame ? this.#startedAt + minInterval - performance.now() : 0
      this.#stop()
      if (delay > 0) this.#timer = window.setTimeout(() => this.#engineLayer.changed(), delay)
      else this.#startNext(target)
    }
    this.#source.loading = isNeeded || !!this.#task
    this.#current.alignWith(frame)
  }

  #stop(): void {
    clearTimeout(this.#timer)
    this.#task?.return(undefined)
    this.#task = null
  }

  #startNext(frame: Frame): void {
    this.#isStale = false
    this.#startedAt = performance.now()
    this.#next.reset(frame, frame)
    const task = (this.#task = this.#paint(this.#next.context, frame))
    const drawMore = () => {
      if (task !== this.#task) return
      const deadline = performance.now() + (this.#isMoving ? frameBudgets.moving : frameBudgets.resting)
      let isDone = false
      while (!isDone && performance.now() < deadline) {
        isDone = !!task.next().done
        this.#next.flush()
      }
      if (isDone) this.#swapSurfaces()
      else requestAnimationFrame(drawMore)
    }
    requestAnimationFrame(drawMore)
  }

  #swapSurfaces(): void {
    ;[this.#current, this.#next] = [this.#next, this.#current]
    this.#task = null
    this.#container.replaceChildren(this.#current.canvas)
    this.#engineLayer.changed()
  }

  *#paint(context: CanvasRenderingContext2D, frame: Frame): Generator<void> {
    let count = 0
    for (const label of this.#placeLabels(frame)) {
      if (label) {
        const { mark, x, y, angle } = label
        context.setTransform(frame.ratio, 0, 0, frame.ratio, x * frame.ratio, y * frame.ratio)
        context.rotate(angle)
        mark.paint(context)
      }
      if (++count % batchSize === 0) yield
    }
  }

  /** Places the labels of the topmost layer first, and in each layer those of the largest features. */
  *#placeLabels(frame: Frame): Generator<Label | null> {
    const collisions = new CollisionIndex()
    const scale = this.map.getScale()
    const order = this.map.graphicsLayerIds
    const layers = [...this.#layers.keys()]
      .filter((layer) => !layer.suspended)
      .sort((a, b) => order.indexOf(b.id) - order.indexOf(a.id))
    for (const layer of layers) {
      const classes = (layer.labelingInfo ?? []).filter((label) => isInScale(scale, label))
      if (!classes.length) continue
      const candidates = yield* findCandidates(layer, frame)
      const preparedClasses = classes.flatMap((label) => prepareClass(label, layer))
      yield* placeLabels(
        collisions,
        candidates,
        preparedClasses,
        ({ shape, weight }) => (shape.kind === 'points' ? weight : 0),
        (candidate) =>
          candidate.shape.kind === 'points'
            ? markerBox(toProjectedFeature(frame, candidate), { ...frame, pixelRatio: 1 })
            : undefined,
        (labelClass, candidate, reserveSpace) => this.#placeLabel(labelClass, candidate, frame, reserveSpace),
      )
    }
  }

  /** Null if the feature has no text, or if there is no room for it. */
  #placeLabel(
    { label, symbol, symbolKey, textOf }: PreparedClass,
    candidate: Candidate,
    frame: Frame,
    reserveSpace: ReserveSpace,
  ): Label | null {
    const text = textOf(candidate.shape.graphic.attributes)
    const mark = text ? this.#getMark(symbol, symbolKey, text) : null
    if (!mark) return null
    const [left, top, right, bottom] = mark.box
    const size = { width: right - left, height: bottom - top }
    const surface = { ...frame, pixelRatio: 1 }
    const spots = findLabelSpots(toProjectedFeature(frame, candidate), size, label.labelPlacement, surface)
    const spot = reserveSpace(spots, (spot) => boxOf(spot, size))
    return spot ? { ...spot, mark } : null
  }

  /** Caches marks, because measuring a text takes longer than everything else. */
  #getMark(symbol: TextSymbol, symbolKey: string, text: string): Mark | null {
    const key = `${symbolKey}${text}`
    let mark = this.#marks.get(key)
    if (mark === undefined) {
      if (this.#marks.size > 2 * maxFeatures) this.#marks.clear()
      mark = textMark(Object.assign(Object.create(symbol), { text }))
      this.#marks.set(key, mark)
    }
    return mark
  }
}

/** A label class that can't be read must not affect the others. */
function prepareClass(label: LabelClassJSON, layer: FeatureLayer): PreparedClass | [] {
  try {
    const textOf = readLabel(label, layer, { language: locale.current })
    return { label, textOf, symbol: createSymbol(label), symbolKey: JSON.stringify(label.symbol) }
  } catch (error) {
    console.error(`Some features of the layer "${layer.id}" can't be labeled.`, error)
    return []
  }
}

function enlarge(frame: Frame): Frame {
  const enlargeSide = (length: number) => length + 2 * Math.round((length * (imageScale - 1)) / 2)
  return { ...frame, width: enlargeSide(frame.width), height: enlargeSide(frame.height) }
}

/** The features in a frame, the largest first. */
function* findCandidates(layer: FeatureLayer, frame: Frame): Generator<null, Candidate[]> {
  let candidates: Candidate[] = []
  /** Once enough features have been found, others need a higher weight than this. */
  let minWeight = -Infinity
  const keepLargest = () => {
    candidates = candidates.sort((a, b) => b.weight - a.weight).slice(0, maxFeatures)
    minWeight = candidates[maxFeatures - 1]?.weight ?? -Infinity
  }
  const renderer = layer._currentRenderer as Partial<ClassBreaksRenderer> | null
  const weigh =
    renderer && createWeightFunction({ ...renderer, field: renderer.attributeField }, renderer.infos)
  let count = 0
  for (const graphic of layer.graphics) {
    const { visible, _shape: shape } = graphic
    if (++count % batchSize === 0) yield null
    if (!visible || !shape?.isIn(frame)) continue
    const shifts = findWorldOffsets(frame, shape.xmin, shape.xmax, 0)
    if (!shifts.length || !shape.drawing.resolveLook(shape)) continue
    const length = (shape.look?.reach ?? 0) + (shape.xmax - shape.xmin) / frame.resolution
    // Round the size, because browsers measure squares a little wider or narrower than circles of the same size.
    const size = Math.round(length * 1000)
    const weight = weigh && shape.kind === 'points' ? weigh(graphic) : size
    if (weight > minWeight) for (const shift of shifts) candidates.push({ shape, shift, weight })
    if (candidates.length > 2 * maxFeatures) keepLargest()
  }
  keepLargest()
  return candidates
}

const kinds = { points: 'point', lines: 'line', polygons: 'polygon' } as const

function toProjectedFeature(
  frame: Frame,
  { shape: { kind, parts, look }, shift }: Candidate,
): ProjectedFeature {
  const lines = parts.map((part) => {
    const line: number[] = []
    for (let i = 0; i < part.length; i += 2) {
      const { x, y } = toPixel(frame, part[i]! + shift, part[i + 1]!)
      line.push(x, y)
    }
    return line
  })
  return { kind: kinds[kind], lines, markerRadius: look?.heat ? 0 : (look?.reach ?? 0) }
}

/** Labels without their own symbol get a halo, so that they can be read on any background. */
function createSymbol({ symbol: json }: LabelClassJSON): TextSymbol {
  const symbol = new TextSymbol(json ?? '')
  if (!json) symbol.setHaloColor(new Color([255, 255, 255, 0.9])).setHaloSize(2)
  return symbol.setHorizontalAlignment('center').setVerticalAlignment('middle')
}
