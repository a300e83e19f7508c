import type BaseWidget from 'kesto/BaseWidget'
import overlays from 'kesto/overlays'
import { getPositionStyle } from 'kesto/utils/position'

/** The distance in pixels between the bar and the map's edge. */
const margin = 5

/** If the bar would extend beyond the map's edge, attaches it to that edge instead. */
export default function keepInMap({ position, domNode, map: { root } }: BaseWidget): void {
  if ('left' in position === 'right' in position) return
  const { left, right } = getPositionStyle(position)
  Object.assign(domNode.style, { left, right, translate: '' })
  const [barBox, mapBox] = [domNode.getBoundingClientRect(), root.getBoundingClientRect()]
  const isAtLeft = 'left' in position !== isRTL
  if (isAtLeft && barBox.right + margin >= mapBox.right)
    Object.assign(domNode.style, { left: 'auto', right: `${margin}px` })
  else if (!isAtLeft && barBox.left <= mapBox.left)
    Object.assign(domNode.style, { left: `${margin}px`, right: 'auto' })
  overlays.arrange()
}
