import '../css/mapNotices.css'
import { after } from 'toolkit/aspect'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import make from 'toolkit/make'
import type CorvaneMap from '../map'
import type { Cover } from './ViewState'

const containers = new WeakMap<CorvaneMap, { node: HTMLElement; handle: Handle }>()

/** Shows a notice at the bottom of the uncovered part of the map, below earlier ones, until its handle is removed. */
export default function addNotice(map: CorvaneMap, notice: HTMLElement): Handle {
  const { node } = containers.get(map) ?? addContainer(map)
  node.append(notice)
  return {
    remove() {
      notice.remove()
      const container = containers.get(map)
      if (!container || container.node.childElementCount) return
      container.node.remove()
      container.handle.remove()
      containers.delete(map)
    },
  }
}

function addContainer(map: CorvaneMap) {
  const node = make('div', 'corvaneMapNotices')
  const setInsets = ({ left, right, top, bottom }: Cover) => {
    const maxHeight = `calc(100% - ${top + bottom}px)`
    Object.assign(node.style, { left: `${left}px`, right: `${right}px`, bottom: `${bottom}px`, maxHeight })
  }
  // Positions the notices in the uncovered part of the map, which changes when panels open or close.
  const updatePosition = () => {
    setInsets(map.measureCover())
    const mapBox = map.root.getBoundingClientRect()
    const notices = [...node.children].map((notice) => notice.getBoundingClientRect())
    // Small panels count only if they overlap the notices, whose position is only known now.
    setInsets(
      map.measureCover({
        left: Math.min(...notices.map(({ left }) => left)) - mapBox.left,
        right: Math.max(...notices.map(({ right }) => right)) - mapBox.left,
        top: Math.min(...notices.map(({ top }) => top)) - mapBox.top,
        bottom: Math.max(...notices.map(({ bottom }) => bottom)) - mapBox.top,
      }),
    )
    // Lets panels on a phone scroll their content clear of the notices.
    document.documentElement.style.setProperty('--notices-height', `${node.offsetHeight}px`)
  }
  const observer = new ResizeObserver(() => requestAnimationFrame(updatePosition))
  observer.observe(node)
  const handle = handles(after(map, 'coverChanged', updatePosition), { remove: () => observer.disconnect() })
  const container = { node, handle }
  containers.set(map, container)
  map.root.append(node)
  return container
}
