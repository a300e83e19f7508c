import type CorvaneMap from 'corvane/map'
import { type Box, type Cover, noCover } from 'corvane/map/ViewState'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import topic from 'toolkit/topic'
import type { Position } from './AppConfig'
import coverOfMap from './coverOfMap'

/** Where widgets without a panel are placed. Null means that the theme places each of them itself. */
export interface Places {
  /** Along the map's lower edge. */
  bar: Position | null
  /** At the map's trailing edge. */
  column: Position | null
}

/** What a theme's main module can export. Places that it leaves out are the default ones. */
export interface Theme {
  places?: Partial<Places>
}

/** Keeps the map above something along the page's lower edge. */
export interface LowerEdge extends Handle {
  rise(height: number): void
}

/**
 * What covers the map. "dock": something at an edge, kept clear of the theme's tools. "placed": other parts of the
 * layout. "opened": what the user has opened.
 */
type Kind = 'dock' | 'placed' | 'opened'

/** In pixels. */
interface Way {
  x: number
  y: number
}

const usualPlaces: Places = {
  bar: { left: 0, right: 0, bottom: 0, relativeTo: 'map' },
  column: { right: 0, bottom: 0, relativeTo: 'map' },
}
/**
 * Everything on the map: tools, the builder's empty slots, what the tools opened, and the attribution. Contents of a
 * panel don't count, because they may be longer than its visible part.
 */
const standing =
  '.kesto-widget-onscreen-icon, .kesto-widget-placeholder, .kesto-widget:not(.kesto-panel *), .kesto-panel, .corvane-attribution'
/**
 * Below this width in pixels, the map can't show tools side by side. The second value applies while nothing is open,
 * because the map is higher then.
 */
const [leastWidth, leastWidthAlone] = [200, 140]
/** An element that covers at least this fraction of the page counts as covering all of it. */
const most = 0.9
/** Tools count as being at the map's lower edge if they are within this fraction of its height. */
const lowerPart = 0.4
/**
 * On phones, notices can appear beside tools up to this width. The second value is the height of a notice. In pixels.
 */
const [narrow, noticeHeight] = [80, 140]
/** Elements move aside in steps of this many pixels. */
const step = 8
/** Tools that are no more pixels apart than this move together. */
const near = 2 * step
/**
 * How much shorter another move has to be before an element that is already aside moves again. Otherwise, it would jump
 * back and forth when its text grows by a letter.
 */
const patience = 4 * step
const noWay: Way = { x: 0, y: 0 }
const sides = ['top', 'right', 'bottom', 'left'] as const

/**
 * Keeps elements on the page out of each other's way. An element registers here, and removing its handle frees its
 * room. The map ends above elements below it. If an element covers the map, locations that the map moves to are shown
 * beside it, and the map's tools keep clear of it.
 */
class Room {
  #places: Partial<Places> = {}
  #map?: CorvaneMap
  #over = new Map<HTMLElement, Kind>()
  #sizes = new ResizeObserver(() => this.tell())
  #edges = new Map<LowerEdge, { height: number; lift: number }>()
  #guard?: Handle
  #movable = new Set<HTMLElement>()
  #corners = new Set<HTMLElement>()
  #ways = new WeakMap<HTMLElement, Way>()
  #wide = new Set<HTMLElement>()
  #aside: HTMLElement[] = []

  setPlaces(theme?: Theme): void {
    this.#places = theme?.places ?? {}
  }

  /** Returns null if the theme places such widgets itself, for example next to their icons. */
  placeOf(name: keyof Places): Position | null {
    const { [name]: own = usualPlaces[name] } = this.#places
    if (own || name === 'bar' || !appInfo.isRunInMobile) return own
    // A phone in landscape has no room next to icons.
    return { ...usualPlaces.column, bottom: this.#measure(this.#nodes('dock')).bottom }
  }

  // Over the map

  setMap(map: CorvaneMap): void {
    this.#map = map
    map.measureCover = (shown) => {
      const wide = shown && appInfo.isRunInMobile ? this.#wide : []
      return this.#measure([...this.#over.keys(), ...wide], shown)
    }
    this.tell()
  }

  /** Registers an element that covers the map while it is visible. */
  lieOver(node: HTMLElement, kind: Kind = 'opened'): Handle {
    this.#over.set(node, kind)
    // "placed" elements don't get this class, because they make room for others, like tools.
    node.classList.toggle('kesto-over-map', kind !== 'placed')
    // The observer also reports when the element is shown, hidden, or removed.
    this.#sizes.observe(node)
    return {
      remove: () => {
        this.#over.delete(node)
        node.classList.remove('kesto-over-map')
        this.#sizes.unobserve(node)
        this.tell()
      },
    }
  }

  /**
   * Registers a tool that is as wide as a phone. The map doesn't shift for it, but places that the map moves to are
   * shown beside it.
   */
  standAcross(node: HTMLElement): Handle {
    this.#wide.add(node)
    return { remove: () => this.#wide.delete(node) }
  }

  /**
   * Updates the map and its tools. Call this after moving an element, too, because only changes of size are detected.
   */
  tell(): void {
    const map = this.#map
    if (!map || map.destroyed) return
    // The map may be moving out from under what covers it, so wait until it has stopped.
    const moves = map.root.getAnimations()
    if (moves.length) {
      // The code that moves the map has to finish first.
      void Promise.allSettled(moves.map(({ finished }) => finished)).then(() => setTimeout(() => this.tell()))
      return
    }
    map.coverChanged()
    const [opened, docks] = [this.#nodes('opened'), this.#nodes('dock')]
    // A dock that contains an opened element has grown, so it counts as opened.
    const grown = opened.map((node) => docks.find((dock) => dock.contains(node) && node.offsetWidth) ?? node)
    const others = docks.filter((dock) => !grown.includes(dock))
    const [all, usual] = [this.#measure([...grown, ...others]), this.#measure(others)]
    const { style } = document.documentElement
    const keepClear = (side: keyof Cover, size: number) => style.setProperty(`--clear-${side}`, `${size}px`)
    for (const side of sides) keepClear(side, 0)
    this.#putBack()
    // Some layouts already place their tools beside the elements that cover the map. Those tools don't move.
    const free = this.#freeBesideTools(map)
    for (const side of sides)
      if (free[side] < all[side]) keepClear(side, Math.max(0, all[side] - usual[side]))
    // Beside a panel that takes up most of a phone's page, the map has no room for its tools.
    const least = opened.some((node) => node.offsetWidth) ? leastWidth : leastWidthAlone
    document.documentElement.classList.toggle('kesto-narrow-map', map.root.clientWidth < least)
    this.arrange()
  }

  /** The distance from each edge of the map to the nearest tool. */
  #freeBesideTools({ root }: CorvaneMap): Cover {
    const map = root.getBoundingClientRect()
    const tools = [...(root.parentElement?.querySelectorAll(standing) ?? [])]
      .filter((node) => !node.closest('.kesto-over-map'))
      .map((node) => node.getBoundingClientRect())
      .filter(({ width, height }) => width && height)
    return {
      top: Math.min(...tools.map(({ top }) => top - map.top)),
      right: Math.min(...tools.map(({ right }) => map.right - right)),
      bottom: Math.min(...tools.map(({ bottom }) => map.bottom - bottom)),
      left: Math.min(...tools.map(({ left }) => left - map.left)),
    }
  }

  #nodes(wanted: Kind): HTMLElement[] {
    return [...this.#over].filter(([, kind]) => kind === wanted).map(([node]) => node)
  }

  #measure(nodes: HTMLElement[], shown?: Box): Cover {
    return this.#map ? coverOfMap(this.#map.root.getBoundingClientRect(), nodes.map(endOf), shown) : noCover
  }

  /**
   * Moves an element at the lower edge aside or up until it covers nothing, because each layout has other tools there.
   */
  standFree(node: HTMLElement): Handle {
    this.#movable.add(node)
    this.#sizes.observe(node)
    // Some tools only get their size when their contents have loaded.
    const following = topic.subscribe('preloadWidgetsLoaded', () => {
      for (const other of document.querySelectorAll(standing)) this.#sizes.observe(other)
    })
    this.arrange()
    const leaving = {
      remove: () => {
        this.#movable.delete(node)
        this.#sizes.unobserve(node)
      },
    }
    return handles(following, leaving)
  }

  /** Registers an element that folds into a corner of the map. Tools under it move beside it. */
  takeCorner(node: HTMLElement): Handle {
    this.#corners.add(node)
    this.#sizes.observe(node)
    return {
      remove: () => {
        this.#corners.delete(node)
        this.#sizes.unobserve(node)
        this.arrange()
      },
    }
  }

  /**
   * Arranges all movable elements, starting with the one opened last. Those that aren't arranged yet aren't in its way.
   */
  arrange(): void {
    // Reset all elements first: one that has taken a corner since may still be moved aside.
    for (const node of this.#movable) {
      node.style.translate = ''
      node.classList.remove('kesto-without-room')
    }
    const waiting = [...this.#movable].filter(
      (node) => ![...this.#corners].some((part) => node.contains(part)),
    )
    const placed: HTMLElement[] = []
    this.#leaveCorner()
    for (let node = waiting.pop(); node; node = waiting.pop()) {
      const fixed = [...document.querySelectorAll<HTMLElement>(standing)].filter(
        (other) => !this.#movable.has(other) && !other.contains(node!) && isSeen(other),
      )
      this.#moveAside(node, [
        ...[...fixed, ...this.#corners].map(endOf),
        ...placed.filter(isSeen).map(reachOf),
      ])
      placed.push(node)
    }
    this.#raiseNotices()
  }

  /** Places the map's notices above the tools at its lower edge. On phones, they also avoid narrow tools higher up. */
  #raiseNotices(): void {
    const map = this.#map
    if (!map || map.destroyed) return
    const box = map.root.getBoundingClientRect()
    const cover = map.measureCover()
    // The visible part of the map.
    const [left, right] = [box.left + cover.left, box.right - cover.right]
    const [top, foot] = [box.top + cover.top, box.bottom - cover.bottom]
    const isThere = (node: HTMLElement) => node.offsetWidth && isSeen(node) && !this.#over.has(node)
    const heights = [...this.#movable]
      .filter(isThere)
      .map((node) => foot - endOf(node).top)
      .filter((taken) => taken < lowerPart * (foot - top))
    const taken = Math.max(0, ...heights)
    const beside = [...document.querySelectorAll<HTMLElement>(appInfo.isRunInMobile ? standing : 'none')]
      .filter((node) => !this.#movable.has(node) && isThere(node))
      .map(endOf)
      .filter(
        (tool) => tool.width < narrow && tool.bottom > foot - taken - noticeHeight && tool.top < foot - taken,
      )
    const { style } = document.documentElement
    const tell = (side: string, ...sizes: number[]) =>
      style.setProperty(`--tools-at-${side}`, `${Math.max(0, ...sizes)}px`)
    tell('foot', taken)
    const isLeft = (tool: DOMRect) => tool.left + tool.right < left + right
    tell('left', ...beside.filter(isLeft).map((tool) => tool.right - left))
    tell('right', ...beside.filter((tool) => !isLeft(tool)).map((tool) => right - tool.left))
  }

  /** Moves tools out from under widgets that cover the map without a panel. Those widgets keep their corner. */
  #leaveCorner(): void {
    this.#putBack()
    const map = this.#map?.root
    const opened = this.#nodes('opened').filter((node) => node.matches('.kesto-widget'))
    const fixed = [...opened, ...this.#corners].filter(isSeen)
    if (!map || !fixed.length) return
    const corners = fixed.map(endOf)
    const tools = [...(map.parentElement?.querySelectorAll<HTMLElement>(standing) ?? [])].filter(
      (node) =>
        !this.#movable.has(node) &&
        !node.closest('.kesto-over-map, .corvane-attribution') &&
        !fixed.some((other) => node.contains(other)) &&
        node.offsetWidth &&
        isSeen(node),
    )
    const boxes = new Map(tools.map((tool) => [tool, endOf(tool)]))
    const group = tools.filter((tool) => corners.some((corner) => gapBetween(boxes.get(tool)!, corner) < 0))
    // Neighboring tools move along, so that all stay in order.
    for (const one of group)
      for (const other of tools)
        if (!group.includes(other) && gapBetween(boxes.get(one)!, boxes.get(other)!) <= near)
          group.push(other)
    if (!group.length) return
    const others = tools.filter((tool) => !group.includes(tool)).map((tool) => boxes.get(tool)!)
    const own = group.map((tool) => boxes.get(tool)!)
    const way = wayToFree(own, [...corners.map(withGap), ...others], map.getBoundingClientRect())
    if (!way) return
    for (const tool of group) tool.style.translate = `${way.x}px ${way.y}px`
    this.#aside = group
  }

  #putBack(): void {
    for (const tool of this.#aside.splice(0)) tool.style.translate = ''
  }

  #moveAside(node: HTMLElement, boxes: DOMRect[]): void {
    // Don't move elements that cover the map, because others make room for them, or widgets outside the map, because
    // they aren't in the way.
    const isBeside = node.matches('.kesto-widget') && !node.closest(`#${kestoConfig.mapId}`)
    if (this.#over.has(node) || isBeside || !node.offsetWidth) return
    const within = document.getElementById(kestoConfig.layoutId)!.getBoundingClientRect()
    const last = this.#ways.get(node)
    const own = endOf(node)
    const others = [...boxes, ...outsidePassed(own, within)]
    const way = wayToFree(reachOf(node), others, within, last) ?? wayToFree(own, others, within, last)
    this.#ways.set(node, way ?? noWay)
    // Style sheets hide widgets with this class if they only show information.
    node.classList.toggle('kesto-without-room', !way)
    if (way?.x || way?.y) node.style.translate = `${way.x}px ${way.y}px`
  }

  /** How far to move a panel so that the map's tools stay accessible. */
  wayBesideTools(place: DOMRect): Way {
    const map = document.getElementById(kestoConfig.mapId)!
    const opened = this.#nodes('opened')
    const tools = [...map.querySelectorAll<HTMLElement>(standing)].filter(
      (tool) => !opened.some((node) => node.contains(tool)),
    )
    return wayToFree(place, tools.map(endOf), map.getBoundingClientRect()) ?? noWay
  }

  // Below the map

  /**
   * Reserves room below the map. `usual` returns where the map ends without that. A table is placed on top of any bars.
   */
  takeLowerEdge(usual: () => Position['bottom'], isBar = true): LowerEdge {
    const publish = () => {
      document.documentElement.style.setProperty('--bar-below-map', `${this.#lift}px`)
      topic.publish('changeMapPosition', { bottom: Math.max(pixels(usual()), this.#end) })
    }
    const edge: LowerEdge = {
      rise: (height) => {
        this.#edges.set(edge, { height, lift: isBar ? height - pixels(usual()) : 0 })
        // Other code, such as a new layout, resets the map's lower edge without knowing what is there.
        this.#guard ??= topic.subscribe('changeMapPosition', ({ bottom }) => {
          if (bottom !== undefined && pixels(bottom) < this.#end)
            topic.publish('changeMapPosition', { bottom: this.#end })
        })
        publish()
      },
      remove: () => {
        if (!this.#edges.delete(edge)) return
        if (!this.#edges.size) {
          this.#guard?.remove()
          this.#guard = undefined
        }
        publish()
      },
    }
    return edge
  }

  /** The position below the map, between what is at its sides. */
  get belowMap(): Position {
    const map = document.getElementById(kestoConfig.mapId)
    const { insetInlineStart: left = 0, insetInlineEnd: right = 0 } = map ? getComputedStyle(map) : {}
    return { left, right, bottom: 0, relativeTo: 'browser' }
  }

  get #lift(): number {
    return Math.max(0, ...[...this.#edges.values()].map(({ lift }) => lift))
  }

  get #end(): number {
    const heights = [...this.#edges.values()].map(({ height, lift }) => (lift ? height : height + this.#lift))
    return Math.max(0, ...heights)
  }
}

export default new Room()

function pixels(length: Position['bottom']): number {
  return Number.parseFloat(String(length)) || 0
}

function isSeen(node: HTMLElement): boolean {
  return node.checkVisibility({ visibilityProperty: true })
}

/** Where an element will be when its animations have finished. */
function endOf(node: HTMLElement): DOMRect {
  const moves = node.getAnimations().map((move) => [move, move.currentTime] as const)
  for (const [move] of moves) {
    const end = Number(move.effect?.getComputedTiming().endTime)
    if (Number.isFinite(end)) move.currentTime = end - 0.01
  }
  const box = node.getBoundingClientRect()
  for (const [move, time] of moves) move.currentTime = time
  return box
}

/** The box of an element, including the touch target around it. */
function reachOf(node: HTMLElement): DOMRect {
  const { x, y, width, height } = endOf(node)
  const around = getComputedStyle(node, '::after')
  const [top, right, bottom, left] = sides.map((side) => Math.max(0, -pixels(around[side])))
  return new DOMRect(x - left!, y - top!, width + left! + right!, height + top! + bottom!)
}

/** Negative if the boxes overlap. */
function gapBetween(a: DOMRect, b: DOMRect): number {
  return Math.max(a.left - b.right, b.left - a.right, a.top - b.bottom, b.top - a.bottom)
}

function withGap({ x, y, width, height }: DOMRect): DOMRect {
  return new DOMRect(x - step, y - step, width + 2 * step, height + 2 * step)
}

function around(boxes: DOMRect[]): DOMRect {
  const [left, top] = [Math.min(...boxes.map((box) => box.left)), Math.min(...boxes.map((box) => box.top))]
  const right = Math.max(...boxes.map((box) => box.right))
  const bottom = Math.max(...boxes.map((box) => box.bottom))
  return new DOMRect(left, top, right - left, bottom - top)
}

/**
 * The areas beside the page, as obstacles for an element that was pushed over its edge to make room for a panel.
 * Without this, the element wouldn't move back. It has to fit on the page.
 */
function outsidePassed(own: DOMRect, { left, right, top, width, height }: DOMRect): DOMRect[] {
  const isPassed = Math.round(own.left) < left || Math.round(own.right) > right
  const half = width / 2
  return isPassed && own.width <= width
    ? [left - half, right].map((start) => new DOMRect(start, top, half, height))
    : []
}

/**
 * The shortest move after which some elements cover none of the others, preferably sideways. Undefined if none exists.
 */
function wayToFree(
  parts: DOMRect | DOMRect[],
  others: DOMRect[],
  within: DOMRect,
  last = noWay,
): Way | undefined {
  const moving = [parts].flat()
  const own = around(moving)
  // Ignore anything that covers nearly the whole page, such as a splash screen, because it will be closed.
  const all = most * within.width * within.height
  const boxes = others.filter(({ width, height }) => width && height && width * height < all)
  const isFree = (x: number, y: number) => {
    const found = boxes.findIndex(({ left, top, right, bottom }) =>
      moving.some(
        (part) =>
          left < part.right + x && right > part.left + x && top < part.bottom + y && bottom > part.top + y,
      ),
    )
    // The same box is probably also in the way one step farther, so test it first.
    if (found > 0) boxes.unshift(...boxes.splice(found, 1))
    return found < 0
  }
  // Start with the shortest moves, so that most of the others can be skipped.
  const steps = (before: number, after: number) => {
    const count = (room: number) => Math.floor(Math.max(0, room) / step)
    const all = Array.from({ length: count(before) + count(after) + 1 }, (_, n) => (n - count(before)) * step)
    return all.sort((a, b) => Math.abs(a) - Math.abs(b))
  }
  if (isFree(0, 0)) return noWay
  const aside = steps(own.left - within.left, within.right - own.right)
  let best: Way | undefined
  let least = Number.POSITIVE_INFINITY
  for (const y of steps(own.top - within.top, within.bottom - own.bottom))
    for (const x of aside) {
      const isLast = x === last.x && y === last.y
      const length = Math.abs(x) + 4 * Math.abs(y) - (isLast ? patience : 0)
      if (length >= least || !isFree(x, y)) continue
      least = length
      best = { x, y }
    }
  return best
}
