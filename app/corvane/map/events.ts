import type Extent from '../geometry/Extent'
import type Point from '../geometry/Point'
import type ScreenPoint from '../geometry/ScreenPoint'
import type Graphic from '../graphic'
import type Layer from '../layers/layer'
import type CorvaneMap from '../map'
import type TimeExtent from '../TimeExtent'
import type { LevelOfDetail } from './Scales'

export interface MapPointerEvent {
  /** The type of the browser event, such as "pointerdown". */
  type: string
  mapPoint: Point
  screenPoint: ScreenPoint
  /** The topmost graphic under the pointer. */
  graphic?: Graphic
  clientX: number
  clientY: number
  pageX: number
  pageY: number
  shiftKey: boolean
  ctrlKey: boolean
  altKey: boolean
  metaKey: boolean
  /** 0 is the main button. */
  button: number
  buttons: number
  /** "mouse", "touch", "pen", or "keyboard" for Enter on the map. */
  pointerType: string
  target: EventTarget | null
  readonly defaultPrevented: boolean
  /**
   * On "mouse-down" and "mouse-drag-start", keeps the map from following the drag. On "mouse-up", prevents the click.
   */
  preventDefault(): void
  stopPropagation(): void
}

export interface Delta {
  x: number
  y: number
}

export interface ExtentChange {
  extent: Extent
  /** How far the map has moved, in pixels; null if it was zoomed. */
  delta: Delta | null
  levelChange: boolean
  lod: LevelOfDetail | null
}

export interface MapEvents {
  load: { map: CorvaneMap }
  'before-unload': { map: CorvaneMap }
  unload: { map: CorvaneMap }
  'pan-start': { extent: Extent; startPoint: ScreenPoint }
  /** `delta` is the distance in pixels since the start of the pan. */
  pan: { extent: Extent; delta: Delta }
  'pan-end': { extent: Extent; endPoint: ScreenPoint }
  /** `zoomFactor` is above 1 when zooming in. `anchor` is the point that stays in place. */
  'zoom-start': { extent: Extent; zoomFactor: number; anchor: ScreenPoint; level: number }
  zoom: { extent: Extent; zoomFactor: number; anchor: ScreenPoint }
  'zoom-end': { extent: Extent; zoomFactor: number; anchor: ScreenPoint; level: number }
  'extent-change': ExtentChange
  resize: { extent: Extent; width: number; height: number }
  reposition: { x: number; y: number }
  click: MapPointerEvent
  'dbl-click': MapPointerEvent
  'mouse-down': MapPointerEvent
  'mouse-up': MapPointerEvent
  'mouse-move': MapPointerEvent
  'mouse-over': MapPointerEvent
  'mouse-out': MapPointerEvent
  'mouse-drag-start': MapPointerEvent
  'mouse-drag': MapPointerEvent
  'mouse-drag-end': MapPointerEvent
  /** Drags by finger, each right after its "mouse-drag" event. */
  'swipe-start': MapPointerEvent
  'swipe-move': MapPointerEvent
  'swipe-end': MapPointerEvent
  /** `value` is above 0 when the wheel turns away from the user. */
  'mouse-wheel': MapPointerEvent & { value: number }
  'key-down': KeyboardEvent
  'key-up': KeyboardEvent
  'layer-add': { layer: Layer }
  'layer-add-result': { layer: Layer; error?: Error }
  /** The set of web map layers that can't be shown has changed, or the reasons have. */
  'missing-layers-change': object
  'layer-remove': { layer: Layer }
  'layer-reorder': { layer: Layer; index: number }
  'layers-reordered': { layerIds: string[] }
  'layer-suspend': { layer: Layer }
  'layer-resume': { layer: Layer }
  'basemap-change': { current: unknown; previous: unknown }
  'time-extent-change': { timeExtent: TimeExtent | null }
  'update-start': object
  'update-end': { error?: Error }
}
