import Evented from 'toolkit/Evented'
import type Extent from '../geometry/Extent'
import type ScreenPoint from '../geometry/ScreenPoint'
import type Layer from '../layers/layer'
import type CorvaneMap from '../map'
import type TimeExtent from '../TimeExtent'
import type { Delta, MapEvents, MapPointerEvent } from './events'
import type { LevelOfDetail } from './Scales'

/** The map's hooks: calling one fires the event of the same name. */
export default class MapHooks extends Evented<MapEvents> {
  onLoad = this.hook<[map: CorvaneMap]>('load', 'map')
  onBeforeUnload = this.hook<[map: CorvaneMap]>('before-unload', 'map')
  onUnload = this.hook<[map: CorvaneMap]>('unload', 'map')
  onPanStart = this.hook<[extent: Extent, startPoint: ScreenPoint]>('pan-start', 'extent', 'startPoint')
  onPan = this.hook<[extent: Extent, delta: Delta]>('pan', 'extent', 'delta')
  onPanEnd = this.hook<[extent: Extent, endPoint: ScreenPoint]>('pan-end', 'extent', 'endPoint')
  onZoomStart = this.hook<[extent: Extent, zoomFactor: number, anchor: ScreenPoint, level: number]>(
    'zoom-start',
    'extent',
    'zoomFactor',
    'anchor',
    'level',
  )
  onZoom = this.hook<[extent: Extent, zoomFactor: number, anchor: ScreenPoint]>(
    'zoom',
    'extent',
    'zoomFactor',
    'anchor',
  )
  onZoomEnd = this.hook<[extent: Extent, zoomFactor: number, anchor: ScreenPoint, level: number]>(
    'zoom-end',
    'extent',
    'zoomFactor',
    'anchor',
    'level',
  )
  onExtentChange = this.hook<
    [extent: Extent, delta: Delta | null, levelChange: boolean, lod: LevelOfDetail | null]
  >('extent-change', 'extent', 'delta', 'levelChange', 'lod')
  onResize = this.hook<[extent: Extent, width: number, height: number]>('resize', 'extent', 'width', 'height')
  onReposition = this.hook<[x: number, y: number]>('reposition', 'x', 'y')

  /** Code can call these to fire an event as if the user had caused it. */
  onClick = this.hook<[event: MapPointerEvent]>('click')
  onDblClick = this.hook<[event: MapPointerEvent]>('dbl-click')
  onMouseDown = this.hook<[event: MapPointerEvent]>('mouse-down')
  onMouseUp = this.hook<[event: MapPointerEvent]>('mouse-up')
  onMouseMove = this.hook<[event: MapPointerEvent]>('mouse-move')
  onMouseOver = this.hook<[event: MapPointerEvent]>('mouse-over')
  onMouseOut = this.hook<[event: MapPointerEvent]>('mouse-out')
  onMouseDragStart = this.hook<[event: MapPointerEvent]>('mouse-drag-start')
  onMouseDrag = this.hook<[event: MapPointerEvent]>('mouse-drag')
  onMouseDragEnd = this.hook<[event: MapPointerEvent]>('mouse-drag-end')
  onSwipeStart = this.hook<[event: MapPointerEvent]>('swipe-start')
  onSwipeMove = this.hook<[event: MapPointerEvent]>('swipe-move')
  onSwipeEnd = this.hook<[event: MapPointerEvent]>('swipe-end')
  onMouseWheel = this.hook<[event: MapPointerEvent & { value: number }]>('mouse-wheel')
  onKeyDown = this.hook<[event: KeyboardEvent]>('key-down')
  onKeyUp = this.hook<[event: KeyboardEvent]>('key-up')

  onLayerAdd = this.hook<[layer: Layer]>('layer-add', 'layer')
  onLayerAddResult = this.hook<[layer: Layer, error?: Error]>('layer-add-result', 'layer', 'error')
  onLayerRemove = this.hook<[layer: Layer]>('layer-remove', 'layer')
  onLayerReorder = this.hook<[layer: Layer, index: number]>('layer-reorder', 'layer', 'index')
  onLayersReordered = this.hook<[layerIds: string[]]>('layers-reordered', 'layerIds')
  onLayerSuspend = this.hook<[layer: Layer]>('layer-suspend', 'layer')
  onLayerResume = this.hook<[layer: Layer]>('layer-resume', 'layer')
  onUpdateStart = this.hook('update-start')
  onUpdateEnd = this.hook<[error?: Error]>('update-end', 'error')
  onTimeExtentChange = this.hook<[timeExtent: TimeExtent | null]>('time-extent-change', 'timeExtent')
}
