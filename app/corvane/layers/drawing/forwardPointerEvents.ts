import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import type Graphic from '../../graphic'
import type CorvaneMap from '../../map'
import type { MapPointerEvent } from '../../map/events'
import type GraphicsLayer from '../GraphicsLayer'
import type { GraphicPointerEvent } from '../GraphicsLayer'

/** Forwards the map's pointer events to a layer if they hit one of its graphics. */
export default function forwardPointerEvents(layer: GraphicsLayer, map: CorvaneMap): Handle {
  let hovered: Graphic | null = null
  let pressed: Graphic | null = null

  const hover = (event: MapPointerEvent, graphic: Graphic | null) => {
    if (graphic === hovered) return
    const previous = hovered
    hovered = graphic
    if (previous) layer.onMouseOut(withGraphic(event, previous))
    if (graphic) layer.onMouseOver(withGraphic(event, graphic))
    const [oldCursor, newCursor] = [cursorOf(previous), cursorOf(graphic)]
    if (oldCursor || newCursor) map.setMapCursor(newCursor || 'default')
  }
  const findGraphic = ({ graphic }: MapPointerEvent) => (graphic?.getLayer() === layer ? graphic : null)
  const forward =
    (hook: 'onClick' | 'onDblClick') =>
    (event: MapPointerEvent): void => {
      const graphic = findGraphic(event)
      if (graphic) layer[hook](withGraphic(event, graphic))
    }

  return handles(
    map.on('click', forward('onClick')),
    map.on('dbl-click', forward('onDblClick')),
    map.on('mouse-move', (event) => {
      const graphic = findGraphic(event)
      hover(event, graphic)
      if (graphic) layer.onMouseMove(withGraphic(event, graphic))
    }),
    map.on('mouse-out', (event) => hover(event, null)),
    map.on('mouse-down', (event) => {
      pressed = findGraphic(event)
      if (pressed) layer.onMouseDown(withGraphic(event, pressed))
    }),
    map.on('mouse-drag', (event) => pressed && layer.onMouseDrag(withGraphic(event, pressed))),
    map.on('mouse-up', (event) => {
      const graphic = pressed ?? findGraphic(event)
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
