import type OLMap from 'ol/Map'
import Evented from 'toolkit/Evented'
import type Extent from './geometry/Extent'
import type Point from './geometry/Point'
import type ScreenPoint from './geometry/ScreenPoint'
import type Graphic from './graphic'
import type InfoWindowBase from './InfoWindowBase'
import type GraphicsLayer from './layers/GraphicsLayer'
import type Layer from './layers/layer'
import type SpatialReference from './SpatialReference'
import type TimeExtent from './TimeExtent'

export interface MapPointerEvent {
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
  target: EventTarget | null
  preventDefault(): void
  stopPropagation(): void
}

export interface ExtentChange {
  extent: Extent
  /** Pixels that the map was moved by; none when it was zoomed. */
  delta: { x: number; y: number } | null
  levelChange: boolean
  lod: LevelOfDetail | null
}

export interface LevelOfDetail {
  level: number
  resolution: number
  scale: number
}

export interface MapEvents {
  load: { map: CorvaneMap }
  'before-unload': { map: CorvaneMap }
  unload: { map: CorvaneMap }
  'pan-start': { extent: Extent; startPoint: ScreenPoint }
  pan: { extent: Extent; delta: { x: number; y: number } }
  'pan-end': { extent: Extent; endPoint: ScreenPoint }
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
  'mouse-wheel': MapPointerEvent & { value: number }
  'key-down': KeyboardEvent
  'key-up': KeyboardEvent
  'layer-add': { layer: Layer }
  'layer-add-result': { layer: Layer; error?: Error }
  'layer-remove': { layer: Layer }
  'layer-reorder': { layer: Layer; index: number }
  'layers-removed': object
  'layers-reordered': { layerIds: string[] }
  'layer-suspend': { layer: Layer }
  'layer-resume': { layer: Layer }
  'basemap-change': { current: unknown; previous: unknown }
  'time-extent-change': { timeExtent: TimeExtent | null }
  'update-start': object
  'update-end': { error?: Error }
}

export default class CorvaneMap extends Evented<MapEvents> {
  readonly declaredClass = 'corvane.Map'
  declare id: string
  declare root: HTMLElement
  declare container: HTMLElement
  declare width: number
  declare height: number
  declare position: { x: number; y: number }
  declare extent: Extent
  declare spatialReference: SpatialReference
  declare loaded: boolean
  declare layerIds: string[]
  declare graphicsLayerIds: string[]
  declare graphics: GraphicsLayer
  declare infoWindow: InfoWindowBase
  declare timeExtent: TimeExtent | null
  /** The drawing engine's map, for layers and toolbars of this interface only. */
  declare engineMap: OLMap

  declare getScale: () => number
  declare getLayer: (id: string) => Layer | undefined
  declare toMap: (point: ScreenPoint) => Point
  declare toScreen: (point: Point, fractions?: boolean) => ScreenPoint
}
