import type { EventsKey } from 'ol/events'
import EngineLayer from 'ol/layer/Layer'
import type { FrameState } from 'ol/Map'
import { unByKey } from 'ol/Observable'
import Source from 'ol/source/Source'
import { weigherBySize } from 'rules/drawing/variables'
import CollisionIndex from 'rules/labels/CollisionIndex'
import placeNames, { mostKeptFree, type TakeRoom } from 'rules/labels/placeNames'
import placesFor, { boxOf, markerBox, type Placed, type Spot } from 'rules/labels/placesFor'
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
import { copiesIn, type Frame, frameOf, isSame, pixelOf } from '../drawing/Frame'
import type { Mark } from '../drawing/marks'
import Sheet from '../drawing/Sheet'
import { textMark } from '../drawing/texts'
import type FeatureLayer from '../FeatureLayer'
import type GraphicsLayer from '../GraphicsLayer'
import { ownClassName } from '../layer'
import type LabelClassJSON from './LabelClassJSON'

/** Above all layers except those that the user draws on. */
const highest = 1e5
/** How many times larger than the map the image of all labels is, so that some are already there when the map moves. */
const leeway = 1.3
/** Milliseconds between two images while the map moves or layers load. */
const pause = 250
/** Milliseconds of each frame that drawing may take. A moving map needs most of them itself. */
const shares = { moving: 3, resting: 12 }
/** How many features are processed before the generator yields. */
const portion = 10
/** How many features of a view are considered, the largest first. There is never room for more labels. */
const most = mostKeptFree

interface Label extends Spot {
  mark: Mark
}

/** A label class, prepared for labeling features. */
interface Name {
  label: LabelClassJSON
  symbol: TextSymbol
  look: string
  textOf: ReturnType<typeof readLabel>
}

interface Candidate {
  shape: DrawnShape
  shift: number
  weight: number
}

const known = new WeakMap<CorvaneMap, MapLabels>()

/**
 * Labels the features of all layers that the page draws itself, without overlaps. The image of all labels moves with
 * the map, and the next one is drawn a little in each frame.
 */
export default class MapLabels {
  #layers = new Map<FeatureLayer, EventsKey[]>()
  #box = document.createElement('div')
  #shown = new Sheet(true)
  #next = new Sheet(true)
  #work: Generator<void> | null = null
  #engineLayer: EngineLayer
  /** Tells the engine whether the drawing is still incomplete. */
  #source = new Source({})
  #isMoving = false
  #isStale = true
  #begunAt = 0
  #timer = 0
  #marks = new Map<string, Mark | null>()

  static of(map: CorvaneMap): MapLabels {
    const labels = known.get(map) ?? new MapLabels(map)
    known.set(map, labels)
    return labels
  }

  private constructor(private map: CorvaneMap) {
    this.#box.className = ownClassName('corvaneLabels')
    this.#box.style.cssText = 'position: absolute; inset: 0; overflow: hidden; pointer-events: none'
    this.#engineLayer = new EngineLayer({
      zIndex: highest,
      source: this.#source,
      render: (state) => {
        this.#show(state)
        return this.#box
      },
    })
  }

  /** Keeps labels below anything that the user has drawn above the labeled layers. */
  #arrange(): void {
    const { map } = this
    const layers = map.graphicsLayerIds.map((id) => map.getLayer(id) as GraphicsLayer)
    const top = layers.findLastIndex((layer) => this.#layers.has(layer as unknown as FeatureLayer))
    const drawnOn = layers.find((layer, index) => index > top && layer._isSketch)
    this.#engineLayer.setZIndex(drawnOn ? drawnOn.engineLayer.getZIndex()! - 0.5 : highest)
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

  #show({ viewHints }: FrameState): void {
    this.#arrange()
    const { engineMap, wrapAround180, spatialReference } = this.map
    const frame = frameOf(engineMap, wrapAround180 ? worldWidth(spatialReference) : 0)
    const goal = widened(frame)
    this.#isMoving = viewHints.some((hint) => hint > 0)
    const serves = ({ drawn }: Sheet) => !!drawn && (this.#isMoving || isSame(drawn, goal))
    const isNeeded = this.#work
      ? !serves(this.#next)
      : this.#isStale || !serves(this.#shown) || !this.#shown.covers(frame)
    if (isNeeded) {
      const wait = this.#shown.drawn ? this.#begunAt + pause - performance.now() : 0
      this.#stop()
      if (wait > 0) this.#timer = window.setTimeout(() => this.#engineLayer.changed(), wait)
      else this.#begin(goal)
    }
    this.#source.loading = isNeeded || !!this.#work
    this.#shown.place(frame)
  }

  #stop(): void {
    clearTimeout(this.#timer)
    this.#work?.return(undefined)
    this.#work = null
  }

  #begin(frame: Frame): void {
    this.#isStale = false
    this.#begunAt = performance.now()
    this.#next.begin(frame, frame)
    const work = (this.#work = this.#paint(this.#next.context, frame))
    const goOn = () => {
      if (work !== this.#work) return
      const end = performance.now() + (this.#isMoving ? shares.moving : shares.resting)
      let isDone = false
      while (!isDone && performance.now() < end) {
        isDone = !!work.next().done
        this.#next.flush()
      }
      if (isDone) this.#exchange()
      else requestAnimationFrame(goOn)
    }
    requestAnimationFrame(goOn)
  }

  #exchange(): void {
    ;[this.#shown, this.#next] = [this.#next, this.#shown]
    this.#work = null
    this.#box.replaceChildren(this.#shown.canvas)
    this.#engineLayer.changed()
  }

  *#paint(context: CanvasRenderingContext2D, frame: Frame): Generator<void> {
    let count = 0
    for (const label of this.#place(frame)) {
      if (label) {
        const { mark, x, y, angle } = label
        context.setTransform(frame.ratio, 0, 0, frame.ratio, x * frame.ratio, y * frame.ratio)
        context.rotate(angle)
        mark.paint(context)
      }
      if (++count % portion === 0) yield
    }
  }

  /** Places the labels of the topmost layer first, and in each layer those of the largest features. */
  *#place(frame: Frame): Generator<Label | null> {
    const taken = new CollisionIndex()
    const scale = this.map.getScale()
    const order = this.map.graphicsLayerIds
    const layers = [...this.#layers.keys()]
      .filter((layer) => !layer.suspended)
      .sort((a, b) => order.indexOf(b.id) - order.indexOf(a.id))
    for (const layer of layers) {
      const classes = (layer.labelingInfo ?? []).filter((label) => isInScale(scale, label))
      if (!classes.length) continue
      const shown = yield* candidatesOf(layer, frame)
      const names = classes.flatMap((label) => nameOf(label, layer))
      yield* placeNames(
        taken,
        shown,
        names,
        ({ shape, weight }) => (shape.kind === 'places' ? weight : 0),
        (candidate) =>
          candidate.shape.kind === 'places'
            ? markerBox(placedIn(frame, candidate), { ...frame, fineness: 1 })
            : undefined,
        (name, candidate, takeRoom) => this.#placeName(name, candidate, frame, takeRoom),
      )
    }
  }

  /** Null if the feature has no text, or if there is no room for it. */
  #placeName(
    { label, symbol, look, textOf }: Name,
    candidate: Candidate,
    frame: Frame,
    takeRoom: TakeRoom,
  ): Label | null {
    const text = textOf(candidate.shape.graphic.attributes)
    const mark = text ? this.#markOf(symbol, look, text) : null
    if (!mark) return null
    const [left, top, right, bottom] = mark.box
    const size = { width: right - left, height: bottom - top }
    const ground = { ...frame, fineness: 1 }
    const spots = placesFor(placedIn(frame, candidate), size, label.labelPlacement, ground)
    const spot = takeRoom(spots, (spot) => boxOf(spot, size))
    return spot ? { ...spot, mark } : null
  }

  /** Caches marks, because measuring a text takes longer than everything else. */
  #markOf(symbol: TextSymbol, look: string, text: string): Mark | null {
    const key = `${look}${text}`
    let mark = this.#marks.get(key)
    if (mark === undefined) {
      if (this.#marks.size > 2 * most) this.#marks.clear()
      mark = textMark(Object.assign(Object.create(symbol), { text }))
      this.#marks.set(key, mark)
    }
    return mark
  }
}

/** A label class that can't be read must not affect the others. */
function nameOf(label: LabelClassJSON, layer: FeatureLayer): Name | [] {
  try {
    const textOf = readLabel(label, layer, { language: locale.current })
    return { label, textOf, symbol: symbolOf(label), look: JSON.stringify(label.symbol) }
  } catch (error) {
    console.error(`Some features of the layer "${layer.id}" can't be labeled.`, error)
    return []
  }
}

function widened(frame: Frame): Frame {
  const more = (length: number) => length + 2 * Math.round((length * (leeway - 1)) / 2)
  return { ...frame, width: more(frame.width), height: more(frame.height) }
}

/** The features in a frame, the largest first. */
function* candidatesOf(layer: FeatureLayer, frame: Frame): Generator<null, Candidate[]> {
  let found: Candidate[] = []
  /** Once enough features have been found, others need a higher weight than this. */
  let least = -Infinity
  const sift = () => {
    found = found.sort((a, b) => b.weight - a.weight).slice(0, most)
    least = found[most - 1]?.weight ?? -Infinity
  }
  const renderer = layer._shownRenderer as Partial<ClassBreaksRenderer> | null
  const weigh = renderer && weigherBySize({ ...renderer, field: renderer.attributeField }, renderer.infos)
  let count = 0
  for (const graphic of layer.graphics) {
    const { visible, _shape: shape } = graphic
    if (++count % portion === 0) yield null
    if (!visible || !shape?.isIn(frame)) continue
    const shifts = copiesIn(frame, shape.xmin, shape.xmax, 0)
    if (!shifts.length || !shape.drawing.dress(shape)) continue
    const length = (shape.look?.reach ?? 0) + (shape.xmax - shape.xmin) / frame.resolution
    // Round the size, because browsers measure squares a little wider or narrower than circles of the same size.
    const size = Math.round(length * 1000)
    const weight = weigh && shape.kind === 'places' ? weigh(graphic) : size
    if (weight > least) for (const shift of shifts) found.push({ shape, shift, weight })
    if (found.length > 2 * most) sift()
  }
  sift()
  return found
}

const kinds = { places: 'point', lines: 'line', areas: 'polygon' } as const

function placedIn(frame: Frame, { shape: { kind, parts, look }, shift }: Candidate): Placed {
  const lines = parts.map((part) => {
    const line: number[] = []
    for (let i = 0; i < part.length; i += 2) {
      const { x, y } = pixelOf(frame, part[i]! + shift, part[i + 1]!)
      line.push(x, y)
    }
    return line
  })
  return { kind: kinds[kind], lines, reach: look?.heat ? 0 : (look?.reach ?? 0) }
}

/** Labels without their own symbol get a halo, so that they can be read on any background. */
function symbolOf({ symbol: json }: LabelClassJSON): TextSymbol {
  const symbol = new TextSymbol(json ?? '')
  if (!json) symbol.setHaloColor(new Color([255, 255, 255, 0.9])).setHaloSize(2)
  return symbol.setHorizontalAlignment('center').setVerticalAlignment('middle')
}
