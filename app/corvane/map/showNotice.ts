import '../css/mapNotices.css'
import { after } from 'toolkit/aspect'
import type Handle from 'toolkit/Handle'
import make from 'toolkit/make'
import type CorvaneMap from '../map'

const boxes = new WeakMap<CorvaneMap, { node: HTMLElement; follow: Handle }>()

/** Stands at the foot of what can be seen of the map, below others that stand there, until its handle is removed. */
export default function showNotice(map: CorvaneMap, notice: HTMLElement): Handle {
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
  // Panels may cover much of the map, and come and go.
  const place = () => {
    const { left, top, width, height } = map.seenBox
    const bottom = `${map.height - top - height}px`
    Object.assign(node.style, { left: `${left}px`, width: `${width}px`, bottom })
  }
  const box = { node, follow: after(map, 'coverChanged', place) }
  boxes.set(map, box)
  map.root.append(node)
  place()
  return box
}
