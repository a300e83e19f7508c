import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import type Graphic from '../../graphic'
import type CorvaneMap from '../../map'
import type { MapPointerEvent } from '../../map/events'
import type GraphicsLayer from '../GraphicsLayer'
import type { GraphicPointerEvent } from '../GraphicsLayer'

/** Forwards the map's pointer events to a layer if they hit one of its graphics. */
export default function forwardPointerEvents(layer: GraphicsLayer, map: CorvaneMap): Handle {
  let over: Graphic | null = null
  let pressed: Graphic | null = null

  const hover = (event: MapPointerEvent, graphic: Graphic | null) => {
    if (graphic === over) return
    const left = over
    over = graphic
    if (left) layer.onMouseOut(withGraphic(event, left))
    if (graphic) layer.onMouseOver(withGraphic(event, graphic))
    const [before, now] = [cursorOf(left), cursorOf(graphic)]
    if (before || now) map.setMapCursor(now || 'default')
  }
  const hit = ({ graphic }: MapPointerEvent) => (graphic?.getLayer() === layer ? graphic : null)
  const tell =
    (hook: 'onClick' | 'onDblClick') =>
    (event: MapPointerEvent): void => {
      const graphic = hit(event)
      if (graphic) layer[hook](withGraphic(event, graphic))
    }

  return handles(
    map.on('click', tell('onClick')),
    map.on('dbl-click', tell('onDblClick')),
    map.on('mouse-move', (event) => {
      const graphic = hit(event)
      hover(event, graphic)
      if (graphic) layer.onMouseMove(withGraphic(event, graphic))
    }),
    map.on('mouse-out', (event) => hover(event, null)),
    map.on('mouse-down', (event) => {
      pressed = hit(event)
      if (pressed) layer.onMouseDown(withGraphic(event, pressed))
    }),
    map.on('mouse-drag', (event) => pressed && layer.onMouseDrag(withGraphic(event, pressed))),
    map.on('mouse-up', (event) => {
      const graphic = pressed ?? hit(event)
      pressed = null
      if (graphic) layer.onMouseUp(withGraphic(event, graphic))
    }),
  )
}

/**
 * A copy of the event with another graphic. It inherits from the original, so that `preventDefault` reaches the map.
 */
function withGraphic(event: MapPointerEvent, graphic: Graphic): GraphicPointerEvent {
  return Object.create(event, { graphic: { value: graphic, enumerable: true } })
}

function cursorOf(graphic: Graphic | null): string {
  return graphic?._shape?.getEventSource().style.cursor ?? ''
}
