import type CorvaneMap from 'corvane/map'
import { type Box, type Cover, noCover } from 'corvane/map/ViewState'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import topic from 'toolkit/topic'
import type { Position } from './AppConfig'
import coverOfMap from './coverOfMap'

/** Places that a theme's layout has for widgets without a panel; null is one that it finds for each by itself. */
export interface Places {
  /** Along the map's lower edge. */
  bar: Position | null
  /** At its trailing end. */
  column: Position | null
}

/** What a theme's main module may tell. Places that it doesn't name are where they usually are. */
export interface Theme {
  places?: Partial<Places>
}

/** Keeps the map above something that stands along the page's lower edge. */
export interface LowerEdge extends Handle {
  rise(height: number): void
}

/**
 * What lies over the map: docks, which a theme puts at an edge and keeps its tools away from, what the layout has
 * elsewhere, and what the user opened.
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
 * What stands on the map: its tools, the builder's free places among them, what they opened, and whose data it shows.
 * What is in a panel is seen no farther than that reaches, however long it is.
 */
const standing =
  '.kesto-widget-onscreen-icon, .kesto-widget-placeholder, .kesto-widget:not(.kesto-panel *), .kesto-panel, .corvane-attribution'
/** Pixels of a map on which tools still stand side by side; fewer while nothing is open that takes of its height. */
const [leastWidth, leastWidthAlone] = [200, 140]
/** The part of the page from which on something covers all of it. */
const most = 0.9
/** The part of a map in which tools count as standing at its lower edge. */
const lowerPart = 0.4
/** Pixels: of a tool that something can stand beside on a phone, and of a notice there. */
const [narrow, noticeHeight] = [80, 140]
/** Pixels by which a button moves aside. */
const step = 8
/** Pixels between tools that belong together: they move as one. */
const near = 2 * step
/** How much farther one stays that stands aside already: text that grows by a letter moves nothing to and fro. */
const patience = 4 * step
const noWay: Way = { x: 0, y: 0 }
const sides = ['top', 'right', 'bottom', 'left'] as const

/**
 * How much room there is on the page. Who takes some of it says so here, and gives it back with the handle: the map
 * ends above what stands below it, shows places beside what lies over it, and its tools keep clear of that, too.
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

  /** Null where the theme gives a widget its place by itself, as beside an icon. */
  placeOf(name: keyof Places): Position | null {
    const { [name]: own = usualPlaces[name] } = this.#places
    if (own || name === 'bar' || !appInfo.isRunInMobile) return own
    // A phone on its side has no room beside icons.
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

  /** Counts while it is to be seen. */
  lieOver(node: HTMLElement, kind: Kind = 'opened'): Handle {
    this.#over.set(node, kind)
    // What stands there for good gives way, too.
    node.classList.toggle('kesto-over-map', kind !== 'placed')
    // Also tells when it is shown, hidden or gone.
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

  /** A tool as wide as a phone: the map stays as it is, but what it goes to is shown beside it. */
  standAcross(node: HTMLElement): Handle {
    this.#wide.add(node)
    return { remove: () => this.#wide.delete(node) }
  }

  /** Also to be called when something was placed anew: on a phone that was turned it may keep its size. */
  tell(): void {
    const map = this.#map
    if (!map || map.destroyed) return
    // One that glides to other edges is on its way out from under what covers it.
    const moves = map.root.getAnimations()
    if (moves.length) {
      // Whoever moved it first has their turn to put it down.
      void Promise.allSettled(moves.map(({ finished }) => finished)).then(() => setTimeout(() => this.tell()))
      return
    }
    map.coverChanged()
    const [opened, docks] = [this.#nodes('opened'), this.#nodes('dock')]
    // A dock that holds what was opened has grown.
    const grown = opened.map((node) => docks.find((dock) => dock.contains(node) && node.offsetWidth) ?? node)
    const others = docks.filter((dock) => !grown.includes(dock))
    const [all, usual] = [this.#measure([...grown, ...others]), this.#measure(others)]
    const { style } = document.documentElement
    const keepClear = (side: keyof Cover, size: number) => style.setProperty(`--clear-${side}`, `${size}px`)
    for (const side of sides) keepClear(side, 0)
    this.#putBack()
    // A layout that has its tools beside such a panel anyway keeps them there.
    const free = this.#freeBesideTools(map)
    for (const side of sides)
      if (free[side] < all[side]) keepClear(side, Math.max(0, all[side] - usual[side]))
    // Beside a panel that takes a phone's page, the map has no room for its tools.
    const least = opened.some((node) => node.offsetWidth) ? leastWidth : leastWidthAlone
    document.documentElement.classList.toggle('kesto-narrow-map', map.root.clientWidth < least)
    this.arrange()
  }

  /** How far in from each edge of the map its first tool stands. */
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

  /** What stands at the lower edge moves aside, or up, until it covers nothing: each layout has something else there. */
  standFree(node: HTMLElement): Handle {
    this.#movable.add(node)
    this.#sizes.observe(node)
    // Some have their size only when what they show has come.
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

  /** For what folds into a corner of the map: tools beneath it stand beside it. */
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

  /** What was opened last chooses first, and what moves aside anyway is in nobody's way. */
  arrange(): void {
    // What has its corner now may have stood aside before.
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

  /** What the map has to say stands above the tools at its lower edge, and on a phone beside those above them. */
  #raiseNotices(): void {
    const map = this.#map
    if (!map || map.destroyed) return
    const box = map.root.getBoundingClientRect()
    const cover = map.measureCover()
    // What can be seen of it.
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

  /** A widget that lies over the map without a panel has its corner for good: tools beneath it stand beside it. */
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
    // Those in line with them come along, in their order.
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
    // What takes room for itself has others give way, and what stands below the map is in nobody's way.
    const isBeside = node.matches('.kesto-widget') && !node.closest(`#${kestoConfig.mapId}`)
    if (this.#over.has(node) || isBeside || !node.offsetWidth) return
    const within = document.getElementById(kestoConfig.layoutId)!.getBoundingClientRect()
    const last = this.#ways.get(node)
    const own = endOf(node)
    const others = [...boxes, ...outsidePassed(own, within)]
    const way = wayToFree(reachOf(node), others, within, last) ?? wayToFree(own, others, within, last)
    this.#ways.set(node, way ?? noWay)
    // What only tells something hides then.
    node.classList.toggle('kesto-without-room', !way)
    if (way?.x || way?.y) node.style.translate = `${way.x}px ${way.y}px`
  }

  /** How far from its place a panel has to open for the map's tools to stay in reach. */
  wayBesideTools(place: DOMRect): Way {
    const map = document.getElementById(kestoConfig.mapId)!
    const opened = this.#nodes('opened')
    const tools = [...map.querySelectorAll<HTMLElement>(standing)].filter(
      (tool) => !opened.some((node) => node.contains(tool)),
    )
    return wayToFree(place, tools.map(endOf), map.getBoundingClientRect()) ?? noWay
  }

  // Below the map

  /** `usual` tells how far up the map ends without any of this. A table stands on the bars that lie there. */
  takeLowerEdge(usual: () => Position['bottom'], isBar = true): LowerEdge {
    const publish = () => {
      document.documentElement.style.setProperty('--bar-below-map', `${this.#lift}px`)
      topic.publish('changeMapPosition', { bottom: Math.max(pixels(usual()), this.#end) })
    }
    const edge: LowerEdge = {
      rise: (height) => {
        this.#edges.set(edge, { height, lift: isBar ? height - pixels(usual()) : 0 })
        // Others, such as a new layout, give the map its lower edge back without knowing who stands there.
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

  /** Below the map, between what stands at its sides. */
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

/** Where an element stands once what moves it has come to its end. */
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

/** With what a finger hits around it. */
function reachOf(node: HTMLElement): DOMRect {
  const { x, y, width, height } = endOf(node)
  const around = getComputedStyle(node, '::after')
  const [top, right, bottom, left] = sides.map((side) => Math.max(0, -pixels(around[side])))
  return new DOMRect(x - left!, y - top!, width + left! + right!, height + top! + bottom!)
}

/** Less than nothing where they overlap. */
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

/** What lies beside the page, where a panel's room has pushed something over its edge that fits on it. */
function outsidePassed(own: DOMRect, { left, right, top, width, height }: DOMRect): DOMRect[] {
  const isPassed = Math.round(own.left) < left || Math.round(own.right) > right
  const half = width / 2
  return isPassed && own.width <= width
    ? [left - half, right].map((start) => new DOMRect(start, top, half, height))
    : []
}

/** The shortest way to where what moves as one covers none of the others, rather aside than up or down. */
function wayToFree(
  parts: DOMRect | DOMRect[],
  others: DOMRect[],
  within: DOMRect,
  last = noWay,
): Way | undefined {
  const moving = [parts].flat()
  const own = around(moving)
  // What covers nearly all, such as a splash screen, is in nobody's way: it goes again.
  const all = most * within.width * within.height
  const boxes = others.filter(({ width, height }) => width && height && width * height < all)
  const isFree = (x: number, y: number) => {
    const found = boxes.findIndex(({ left, top, right, bottom }) =>
      moving.some(
        (part) =>
          left < part.right + x && right > part.left + x && top < part.bottom + y && bottom > part.top + y,
      ),
    )
    // What is in the way here mostly is so a step farther, too.
    if (found > 0) boxes.unshift(...boxes.splice(found, 1))
    return found < 0
  }
  // From the nearest on, hardly any of the others has to be looked at.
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
