import type Point from '../../geometry/Point'
import type ScreenPoint from '../../geometry/ScreenPoint'
import type Graphic from '../../graphic'
import type { Matrix, Pixel } from '../../layers/drawing/matrix'
import type MapSymbol from '../../symbols/MapSymbol'
import type SimpleLineSymbol from '../../symbols/SimpleLineSymbol'
import type SimpleMarkerSymbol from '../../symbols/SimpleMarkerSymbol'

/** The methods that the toolbar needs from a form for text symbols. */
export interface TextSymbolEditor {
  readonly domNode: HTMLElement
  startup(): void
  createForm(graphic: Graphic): void
  show(): void
  hide(): void
  on(type: 'symbol-change', listener: () => void): unknown
}

export interface EditOptions {
  vertexSymbol: SimpleMarkerSymbol
  /** Handles at the midpoints of segments, which create new vertices when they are dragged. */
  ghostVertexSymbol: SimpleMarkerSymbol
  /** The lines from a dragged vertex to its neighbors. */
  ghostLineSymbol: SimpleLineSymbol
  allowAddVertices: boolean
  allowDeleteVertices: boolean
  /** How far the handle for rotating is above the box, in pixels. */
  rotateHandleOffset: number
  boxLineSymbol: SimpleLineSymbol
  boxHandleSymbol: SimpleMarkerSymbol
  textAnchorSymbol: MapSymbol
  /** Scales width and height equally, around the center. */
  uniformScaling: boolean
  /** Replaces the toolbar's own form. */
  textSymbolEditor: TextSymbolEditor | null
  /** The container for the toolbar's own form. By default, it is on the map. */
  textSymbolEditorHolder: HTMLElement | null
  /** While this returns true, nothing can be dragged, because another tool has the map's clicks. */
  isSuspended?: () => boolean
}

export interface VertexInfo {
  /** The handle's graphic. */
  graphic: Graphic
  /** Whether it is a midpoint, which isn't a vertex yet. */
  isGhost: boolean
  /** The index of the path, ring, or list of points. */
  segmentIndex: number
  /** The index of the vertex in that part. For a midpoint, the index that its new vertex would get. */
  pointIndex: number
}

/** All events of a box share one object, which changes with each event. */
export interface BoxInfo {
  /** In the map's pixels. */
  transform: Matrix | null
  /** Degrees, clockwise. */
  angle: number
  scaleX: number
  scaleY: number
  /** The point that stays in place, in the map's pixels. */
  around: Pixel | null
}

export interface ClickInfo {
  screenPoint: ScreenPoint
  mapPoint: Point
}

interface GraphicEvent {
  graphic: Graphic
}
interface MoveEvent extends GraphicEvent {
  /** `dx` and `dy` are pixels since the start of the drag. */
  transform: Matrix
}
interface VertexEvent extends GraphicEvent {
  vertexinfo: VertexInfo
}
interface BoxEvent extends GraphicEvent {
  info: BoxInfo
}

export interface EditEvents {
  activate: { tool: number; graphic: Graphic }
  deactivate: { tool: number; graphic: Graphic; info: { isModified: boolean } }
  'graphic-move-start': GraphicEvent
  'graphic-first-move': GraphicEvent
  'graphic-move': MoveEvent
  'graphic-move-stop': MoveEvent
  /** Fires when the user pressed the graphic, but didn't move it. */
  'graphic-click': GraphicEvent & { info: ClickInfo }
  'vertex-move-start': VertexEvent
  'vertex-first-move': VertexEvent
  'vertex-move': VertexEvent & MoveEvent
  'vertex-move-stop': VertexEvent & MoveEvent
  'vertex-add': VertexEvent
  'vertex-click': VertexEvent
  'vertex-mouse-over': VertexEvent
  'vertex-mouse-out': VertexEvent
  'vertex-delete': VertexEvent
  'scale-start': GraphicEvent
  'scale-first-move': GraphicEvent
  scale: BoxEvent
  'scale-stop': BoxEvent
  'rotate-start': GraphicEvent
  'rotate-first-move': GraphicEvent
  rotate: BoxEvent
  'rotate-stop': BoxEvent
}
