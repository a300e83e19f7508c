import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import showMarkup from 'toolkit/showMarkup'
import type CorvaneMap from '../../map'
import type { MapPointerEvent } from '../../map/events'
import '../../css/drawTooltip.css'

/** Shows next to the pointer what the user can do next. */
export default class Tooltip {
  readonly domNode = document.createElement('div')
  #handle: Handle

  /** `offset` is the distance between the pointer and the text. */
  constructor(
    map: CorvaneMap,
    private offset: number,
  ) {
    this.domNode.className = 'tooltip corvane-draw-tooltip'
    this.domNode.dir = getComputedStyle(document.body).direction
    this.domNode.hidden = true
    map.container.append(this.domNode)
    const follow = (event: MapPointerEvent) => this.follow(event)
    this.#handle = handles(
      map.on('mouse-over', follow),
      map.on('mouse-move', follow),
      map.on('mouse-out', () => this.hide()),
    )
  }

  /** Widgets add their own markup to these texts. */
  setText(text: string): void {
    showMarkup(this.domNode, text)
  }

  follow({ clientX, clientY }: MapPointerEvent): void {
    const { domNode, offset } = this
    domNode.hidden = false
    const { offsetWidth, offsetHeight } = domNode
    const right = clientX + offset
    // At the edge of the window, the text is on the other side of the pointer.
    const left = right + offsetWidth > innerWidth ? clientX - offset - offsetWidth : right
    const top = Math.min(clientY, innerHeight - offsetHeight)
    Object.assign(domNode.style, { left: `${Math.max(0, left)}px`, top: `${top}px` })
  }

  hide(): void {
    this.domNode.hidden = true
  }

  destroy(): void {
    this.#handle.remove()
    this.domNode.remove()
  }
}
