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
  rests?: () => boolean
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

interface Edited {
  graphic: Graphic
}
interface Moved extends Edited {
  /** `dx` and `dy` are pixels since the start of the drag. */
  transform: Matrix
}
interface AtVertex extends Edited {
  vertexinfo: VertexInfo
}
interface Boxed extends Edited {
  info: BoxInfo
}

export interface EditEvents {
  activate: { tool: number; graphic: Graphic }
  deactivate: { tool: number; graphic: Graphic; info: { isModified: boolean } }
  'graphic-move-start': Edited
  'graphic-first-move': Edited
  'graphic-move': Moved
  'graphic-move-stop': Moved
  /** Fires when the user pressed the graphic, but didn't move it. */
  'graphic-click': Edited & { info: ClickInfo }
  'vertex-move-start': AtVertex
  'vertex-first-move': AtVertex
  'vertex-move': AtVertex & Moved
  'vertex-move-stop': AtVertex & Moved
  'vertex-add': AtVertex
  'vertex-click': AtVertex
  'vertex-mouse-over': AtVertex
  'vertex-mouse-out': AtVertex
  'vertex-delete': AtVertex
  'scale-start': Edited
  'scale-first-move': Edited
  scale: Boxed
  'scale-stop': Boxed
  'rotate-start': Edited
  'rotate-first-move': Edited
  rotate: Boxed
  'rotate-stop': Boxed
}
