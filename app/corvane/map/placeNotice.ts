import '../css/mapNotices.css'
import { after } from 'toolkit/aspect'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import make from 'toolkit/make'
import type CorvaneMap from '../map'
import type { Cover } from './ViewState'

const boxes = new WeakMap<CorvaneMap, { node: HTMLElement; follow: Handle }>()

/** Shows a notice at the bottom of the uncovered part of the map, below earlier ones, until its handle is removed. */
export default function placeNotice(map: CorvaneMap, notice: HTMLElement): Handle {
  const { node } = boxes.get(map) ?? addBox(map)
  node.append(notice)
  return {
    remove() {
      notice.remove()
      const box = boxes.get(map)
      if (!box || box.node.childElementCount) return
      box.node.remove()
      box.follow.remove()
      boxes.delete(map)
    },
  }
}

function addBox(map: CorvaneMap) {
  const node = make('div', 'corvaneMapNotices')
  const stand = ({ left, right, top, bottom }: Cover) => {
    const maxHeight = `calc(100% - ${top + bottom}px)`
    Object.assign(node.style, { left: `${left}px`, right: `${right}px`, bottom: `${bottom}px`, maxHeight })
  }
  // Positions the notices in the uncovered part of the map, which changes when panels open or close.
  const place = () => {
    stand(map.measureCover())
    const around = map.root.getBoundingClientRect()
    const notices = [...node.children].map((notice) => notice.getBoundingClientRect())
    // Small panels count only if they overlap the notices, whose position is only known now.
    stand(
      map.measureCover({
        left: Math.min(...notices.map(({ left }) => left)) - around.left,
        right: Math.max(...notices.map(({ right }) => right)) - around.left,
        top: Math.min(...notices.map(({ top }) => top)) - around.top,
        bottom: Math.max(...notices.map(({ bottom }) => bottom)) - around.top,
      }),
    )
    // Lets panels on a phone scroll their content clear of the notices.
    document.documentElement.style.setProperty('--notices', `${node.offsetHeight}px`)
  }
  const sizes = new ResizeObserver(() => requestAnimationFrame(place))
  sizes.observe(node)
  const follow = handles(after(map, 'coverChanged', place), { remove: () => sizes.disconnect() })
  const box = { node, follow }
  boxes.set(map, box)
  map.root.append(node)
  return box
}
