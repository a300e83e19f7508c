import type Point from '../../geometry/Point'
import type ScreenPoint from '../../geometry/ScreenPoint'
import type Graphic from '../../graphic'
import type { Matrix, Pixel } from '../../layers/drawing/matrix'
import type MapSymbol from '../../symbols/MapSymbol'
import type SimpleLineSymbol from '../../symbols/SimpleLineSymbol'
import type SimpleMarkerSymbol from '../../symbols/SimpleMarkerSymbol'

/** A form for a text's symbol, as the toolbar asks for one. */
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
  /** Handles in the middle of segments, from which new vertices are pulled. */
  ghostVertexSymbol: SimpleMarkerSymbol
  /** From a vertex on its way to its neighbours. */
  ghostLineSymbol: SimpleLineSymbol
  allowAddVertices: boolean
  allowDeleteVertices: boolean
  /** Pixels above the box. */
  rotateHandleOffset: number
  boxLineSymbol: SimpleLineSymbol
  boxHandleSymbol: SimpleMarkerSymbol
  textAnchorSymbol: MapSymbol
  /** Scales width and height alike, about the middle. */
  uniformScaling: boolean
  /** Takes the place of the toolbar's own. */
  textSymbolEditor: TextSymbolEditor | null
  /** Where the toolbar puts its own; on the map without it. */
  textSymbolEditorHolder: HTMLElement | null
  /** While it answers true, nothing can be taken hold of: the map's clicks are another tool's. */
  rests?: () => boolean
}

export interface VertexInfo {
  /** The handle. */
  graphic: Graphic
  /** Not a vertex yet. */
  isGhost: boolean
  /** The path, ring or point list. */
  segmentIndex: number
  /** The vertex's place in it; for a ghost the one that it would take. */
  pointIndex: number
}

/** One record for all events of a box: it changes with the next one. */
export interface BoxInfo {
  /** In the map's pixels. */
  transform: Matrix | null
  /** Degrees, clockwise. */
  angle: number
  scaleX: number
  scaleY: number
  /** What stays where it is, in the map's pixels. */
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
  /** `dx` and `dy` are pixels since the drag began. */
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
  /** It was pressed and lies where it lay. */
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
