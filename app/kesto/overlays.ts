import type CorvaneMap from 'corvane/map'
import { type Box, type Cover, noCover } from 'corvane/map/ViewState'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import topic from 'toolkit/topic'
import type { Position } from './AppConfig'
import measureMapCover from './measureMapCover'

/** Where widgets without a panel are placed. Null means that the theme places each of them itself. */
export interface WidgetPositions {
  /** Along the map's lower edge. */
  bar: Position | null
  /** At the map's trailing edge. */
  column: Position | null
}

/** What a theme's main module can export. Positions that it leaves out have default values. */
export interface Theme {
  places?: Partial<WidgetPositions>
}

/** Keeps the map above something along the page's lower edge. */
export interface BottomReservation extends Handle {
  setHeight(height: number): void
}

/**
 * What covers the map. "dock": the theme's bar of tool icons, which the theme keeps its other tools clear of. "layout":
 * other parts of the layout. "opened": what the user has opened.
 */
type CoverKind = 'dock' | 'layout' | 'opened'

/** In pixels. */
interface Offset {
  x: number
  y: number
}

const defaultPositions: WidgetPositions = {
  bar: { left: 0, right: 0, bottom: 0, relativeTo: 'map' },
  column: { right: 0, bottom: 0, relativeTo: 'map' },
}
/**
 * Everything on the map: tools, the builder's empty slots, what the tools opened, and the attribution. Contents of a
 * panel don't count, because they may be longer than its visible part.
 */
const toolSelector =
  '.kesto-widget-onscreen-icon, .kesto-widget-placeholder, .kesto-widget:not(.kesto-panel *), .kesto-panel, .corvane-attribution'
/**
 * Below this width in pixels, the map can't show tools side by side. The second value applies while nothing is open,
 * because the map is taller then.
 */
const [minWidth, minWidthAlone] = [200, 140]
/** An element that covers at least this fraction of the page counts as covering all of it. */
const pageThreshold = 0.9
/** Tools count as being at the map's lower edge if they are within this fraction of its height. */
const lowerFraction = 0.4
/**
 * On phones, notices can appear beside tools up to this width. The second value is the height of a notice. In pixels.
 */
const [narrowWidth, noticeHeight] = [80, 140]
/** Elements move aside in steps of this many pixels. */
const step = 8
/** Tools that are no more pixels apart than this move together. */
const groupDistance = 2 * step
/**
 * How much shorter another move has to be before an element that is already aside moves again. Otherwise, it would jump
 * back and forth when its text grows by a letter.
 */
const minImprovement = 4 * step
const noOffset: Offset = { x: 0, y: 0 }
const sides = ['top', 'right', 'bottom', 'left'] as const

/**
 * Keeps elements on the page out of each other's way. An element registers here, and removing its handle frees its
 * room. The map ends above elements below it. If an element covers the map, locations that the map moves to are shown
 * beside it, and the map's tools keep clear of it.
 */
class OverlayManager {
  #positions: Partial<WidgetPositions> = {}
  #map?: CorvaneMap
  #coveringNodes = new Map<HTMLElement, CoverKind>()
  #resizeObserver = new ResizeObserver(() => this.update())
  #reservations = new Map<BottomReservation, { height: number; barHeight: number }>()
  #positionListener?: Handle
  #movable = new Set<HTMLElement>()
  #corners = new Set<HTMLElement>()
  #lastOffsets = new WeakMap<HTMLElement, Offset>()
  #wideTools = new Set<HTMLElement>()
  #movedTools: HTMLElement[] = []

  setTheme(theme?: Theme): void {
    this.#positions = theme?.places ?? {}
  }

  /** Returns null if the theme places such widgets itself, for example next to their icons. */
  getWidgetPosition(name: keyof WidgetPositions): Position | null {
    const { [name]: position = defaultPositions[name] } = this.#positions
    if (position || name === 'bar' || !appInfo.isRunInMobile) return position
    // A phone in landscape has no room next to icons.
    return { ...defaultPositions.column, bottom: this.#measureCover(this.#getCoveringNodes('dock')).bottom }
  }

  // Over the map

  setMap(map: CorvaneMap): void {
    this.#map = map
    map.measureCover = (target) => {
      const wideNodes = target && appInfo.isRunInMobile ? this.#wideTools : []
      return this.#measureCover([...this.#coveringNodes.keys(), ...wideNodes], target)
    }
    this.update()
  }

  /** Registers an element that covers the map while it is visible. */
  registerCover(node: HTMLElement, kind: CoverKind = 'opened'): Handle {
    this.#coveringNodes.set(node, kind)
    // "layout" elements don't get this class, because they make room for others, like tools.
    node.classList.toggle('kesto-over-map', kind !== 'layout')
    // The observer also reports when the element is shown, hidden, or removed.
    this.#resizeObserver.observe(node)
    return {
      remove: () => {
        this.#coveringNodes.delete(node)
        node.classList.remove('kesto-over-map')
        this.#resizeObserver.unobserve(node)
        this.update()
      },
    }
  }

  /**
   * Registers a tool that is as wide as a phone. The map doesn't shift for it, but locations that the map moves to
   * are shown beside it.
   */
  registerWideTool(node: HTMLElement): Handle {
    this.#wideTools.add(node)
    return { remove: () => this.#wideTools.delete(node) }
  }

  /**
   * Updates the map and its tools. Call this after moving an element, too, because only changes of size are detected.
   */
  update(): void {
    const map = this.#map
    if (!map || map.destroyed) return
    // The map may be moving out from under what covers it, so wait until it has stopped.
    const animations = map.root.getAnimations()
    if (animations.length) {
      // The code that moves the map has to finish first.
      void Promise.allSettled(animations.map(({ finished }) => finished)).then(() =>
        setTimeout(() => this.update()),
      )
      return
    }
    map.coverChanged()
    const [opened, docks] = [this.#getCoveringNodes('opened'), this.#getCoveringNodes('dock')]
    // A dock that contains an opened element has grown, so it counts as opened.
    const expanded = opened.map(
      (node) => docks.find((dock) => dock.contains(node) && node.offsetWidth) ?? node,
    )
    const others = docks.filter((dock) => !expanded.includes(dock))
    const [totalCover, dockCover] = [this.#measureCover([...expanded, ...others]), this.#measureCover(others)]
    const { style } = document.documentElement
    const setClearance = (side: keyof Cover, size: number) =>
      style.setProperty(`--clear-${side}`, `${size}px`)
    for (const side of sides) setClearance(side, 0)
    this.#resetMovedTools()
    // Some layouts already place their tools beside the elements that cover the map. Those tools don't move.
    const toolDistances = this.#measureToolDistances(map)
    for (const side of sides)
      if (toolDistances[side] < totalCover[side])
        setClearance(side, Math.max(0, totalCover[side] - dockCover[side]))
    // Beside a panel that takes up most of a phone's page, the map has no room for its tools.
    const minMapWidth = opened.some((node) => node.offsetWidth) ? minWidth : minWidthAlone
    document.documentElement.classList.toggle('kesto-narrow-map', map.root.clientWidth < minMapWidth)
    this.arrange()
  }

  /** The distance from each edge of the map to the nearest tool. */
  #measureToolDistances({ root }: CorvaneMap): Cover {
    const map = root.getBoundingClientRect()
    const tools = [...(root.parentElement?.querySelectorAll(toolSelector) ?? [])]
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

  #getCoveringNodes(wanted: CoverKind): HTMLElement[] {
    return [...this.#coveringNodes].filter(([, kind]) => kind === wanted).map(([node]) => node)
  }

  #measureCover(nodes: HTMLElement[], target?: Box): Cover {
    return this.#map
      ? measureMapCover(this.#map.root.getBoundingClientRect(), nodes.map(getFinalBox), target)
      : noCover
  }

  /**
   * Moves an element at the lower edge aside or up until it covers nothing, because the tools there vary by layout.
   */
  registerMovable(node: HTMLElement): Handle {
    this.#movable.add(node)
    this.#resizeObserver.observe(node)
    // Some tools only get their size when their contents have loaded.
    const subscription = topic.subscribe('preloadWidgetsLoaded', () => {
      for (const other of document.querySelectorAll(toolSelector)) this.#resizeObserver.observe(other)
    })
    this.arrange()
    const registration = {
      remove: () => {
        this.#movable.delete(node)
        this.#resizeObserver.unobserve(node)
      },
    }
    return handles(subscription, registration)
  }

  /** Registers an element that folds into a corner of the map. Tools under it move beside it. */
  registerCorner(node: HTMLElement): Handle {
    this.#corners.add(node)
    this.#resizeObserver.observe(node)
    return {
      remove: () => {
        this.#corners.delete(node)
        this.#resizeObserver.unobserve(node)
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
      (node) => ![...this.#corners].some((corner) => node.contains(corner)),
    )
    const placed: HTMLElement[] = []
    this.#clearCorners()
    for (let node = waiting.pop(); node; node = waiting.pop()) {
      const fixed = [...document.querySelectorAll<HTMLElement>(toolSelector)].filter(
        (other) => !this.#movable.has(other) && !other.contains(node!) && isVisible(other),
      )
      this.#moveAside(node, [
        ...[...fixed, ...this.#corners].map(getFinalBox),
        ...placed.filter(isVisible).map(getTouchBox),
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
    const [top, bottom] = [box.top + cover.top, box.bottom - cover.bottom]
    const isCounted = (node: HTMLElement) =>
      node.offsetWidth && isVisible(node) && !this.#coveringNodes.has(node)
    const heights = [...this.#movable]
      .filter(isCounted)
      .map((node) => bottom - getFinalBox(node).top)
      .filter((height) => height < lowerFraction * (bottom - top))
    const toolsHeight = Math.max(0, ...heights)
    const sideTools = [
      ...document.querySelectorAll<HTMLElement>(appInfo.isRunInMobile ? toolSelector : 'none'),
    ]
      .filter((node) => !this.#movable.has(node) && isCounted(node))
      .map(getFinalBox)
      .filter(
        (tool) =>
          tool.width < narrowWidth &&
          tool.bottom > bottom - toolsHeight - noticeHeight &&
          tool.top < bottom - toolsHeight,
      )
    const { style } = document.documentElement
    const setToolSize = (side: string, ...sizes: number[]) =>
      style.setProperty(`--tools-at-${side}`, `${Math.max(0, ...sizes)}px`)
    setToolSize('bottom', toolsHeight)
    const isLeft = (tool: DOMRect) => tool.left + tool.right < left + right
    setToolSize('left', ...sideTools.filter(isLeft).map((tool) => tool.right - left))
    setToolSize('right', ...sideTools.filter((tool) => !isLeft(tool)).map((tool) => right - tool.left))
  }

  /** Moves tools out from under widgets that cover the map without a panel. Those widgets keep their corner. */
  #clearCorners(): void {
    this.#resetMovedTools()
    const map = this.#map?.root
    const opened = this.#getCoveringNodes('opened').filter((node) => node.matches('.kesto-widget'))
    const fixed = [...opened, ...this.#corners].filter(isVisible)
    if (!map || !fixed.length) return
    const corners = fixed.map(getFinalBox)
    const tools = [...(map.parentElement?.querySelectorAll<HTMLElement>(toolSelector) ?? [])].filter(
      (node) =>
        !this.#movable.has(node) &&
        !node.closest('.kesto-over-map, .corvane-attribution') &&
        !fixed.some((other) => node.contains(other)) &&
        node.offsetWidth &&
        isVisible(node),
    )
    const boxes = new Map(tools.map((tool) => [tool, getFinalBox(tool)]))
    const group = tools.filter((tool) => corners.some((corner) => gapBetween(boxes.get(tool)!, corner) < 0))
    // Neighboring tools move along, so that all stay in order.
    for (const tool of group)
      for (const other of tools)
        if (!group.includes(other) && gapBetween(boxes.get(tool)!, boxes.get(other)!) <= groupDistance)
          group.push(other)
    if (!group.length) return
    const others = tools.filter((tool) => !group.includes(tool)).map((tool) => boxes.get(tool)!)
    const groupBoxes = group.map((tool) => boxes.get(tool)!)
    const offset = findFreeOffset(
      groupBoxes,
      [...corners.map(withGap), ...others],
      map.getBoundingClientRect(),
    )
    if (!offset) return
    for (const tool of group) tool.style.translate = `${offset.x}px ${offset.y}px`
    this.#movedTools = group
  }

  #resetMovedTools(): void {
    for (const tool of this.#movedTools.splice(0)) tool.style.translate = ''
  }

  #moveAside(node: HTMLElement, boxes: DOMRect[]): void {
    // Don't move elements that cover the map, because others make room for them, or widgets outside the map, because
    // they aren't in the way.
    const isOutsideMap = node.matches('.kesto-widget') && !node.closest(`#${kestoConfig.mapId}`)
    if (this.#coveringNodes.has(node) || isOutsideMap || !node.offsetWidth) return
    const bounds = document.getElementById(kestoConfig.layoutId)!.getBoundingClientRect()
    const lastOffset = this.#lastOffsets.get(node)
    const box = getFinalBox(node)
    const obstacles = [...boxes, ...pageSideObstacles(box, bounds)]
    const offset =
      findFreeOffset(getTouchBox(node), obstacles, bounds, lastOffset) ??
      findFreeOffset(box, obstacles, bounds, lastOffset)
    this.#lastOffsets.set(node, offset ?? noOffset)
    // Style sheets hide widgets with this class if they only show information.
    node.classList.toggle('kesto-without-room', !offset)
    if (offset?.x || offset?.y) node.style.translate = `${offset.x}px ${offset.y}px`
  }

  /** How far to move a panel so that the map's tools stay accessible. */
  getOffsetFromTools(box: DOMRect): Offset {
    const map = document.getElementById(kestoConfig.mapId)!
    const opened = this.#getCoveringNodes('opened')
    const tools = [...map.querySelectorAll<HTMLElement>(toolSelector)].filter(
      (tool) => !opened.some((node) => node.contains(tool)),
    )
    return findFreeOffset(box, tools.map(getFinalBox), map.getBoundingClientRect()) ?? noOffset
  }

  // Below the map

  /**
   * Reserves room below the map. `getDefaultBottom` returns where the map ends without that. A table is placed on top
   * of any bars.
   */
  reserveBottom(getDefaultBottom: () => Position['bottom'], isBar = true): BottomReservation {
    const publish = () => {
      document.documentElement.style.setProperty('--bar-below-map', `${this.#barHeight}px`)
      topic.publish('changeMapPosition', { bottom: Math.max(toPixels(getDefaultBottom()), this.#mapBottom) })
    }
    const reservation: BottomReservation = {
      setHeight: (height) => {
        this.#reservations.set(reservation, {
          height,
          barHeight: isBar ? height - toPixels(getDefaultBottom()) : 0,
        })
        // Other code, such as a new layout, resets the map's lower edge without knowing what is there.
        this.#positionListener ??= topic.subscribe('changeMapPosition', ({ bottom }) => {
          if (bottom !== undefined && toPixels(bottom) < this.#mapBottom)
            topic.publish('changeMapPosition', { bottom: this.#mapBottom })
        })
        publish()
      },
      remove: () => {
        if (!this.#reservations.delete(reservation)) return
        if (!this.#reservations.size) {
          this.#positionListener?.remove()
          this.#positionListener = undefined
        }
        publish()
      },
    }
    return reservation
  }

  /** The position below the map, between what is at its sides. */
  get belowMap(): Position {
    const map = document.getElementById(kestoConfig.mapId)
    const { insetInlineStart: left = 0, insetInlineEnd: right = 0 } = map ? getComputedStyle(map) : {}
    return { left, right, bottom: 0, relativeTo: 'browser' }
  }

  get #barHeight(): number {
    return Math.max(0, ...[...this.#reservations.values()].map(({ barHeight }) => barHeight))
  }

  get #mapBottom(): number {
    const heights = [...this.#reservations.values()].map(({ height, barHeight }) =>
      barHeight ? height : height + this.#barHeight,
    )
    return Math.max(0, ...heights)
  }
}

export default new OverlayManager()

function toPixels(length: Position['bottom']): number {
  return Number.parseFloat(String(length)) || 0
}

function isVisible(node: HTMLElement): boolean {
  return node.checkVisibility({ visibilityProperty: true })
}

/** Where an element will be when its animations have finished. */
function getFinalBox(node: HTMLElement): DOMRect {
  const animations = node.getAnimations().map((animation) => [animation, animation.currentTime] as const)
  for (const [animation] of animations) {
    const end = Number(animation.effect?.getComputedTiming().endTime)
    if (Number.isFinite(end)) animation.currentTime = end - 0.01
  }
  const box = node.getBoundingClientRect()
  for (const [animation, time] of animations) animation.currentTime = time
  return box
}

/** The box of an element, including the touch target around it. */
function getTouchBox(node: HTMLElement): DOMRect {
  const { x, y, width, height } = getFinalBox(node)
  const touchStyle = getComputedStyle(node, '::after')
  const [top, right, bottom, left] = sides.map((side) => Math.max(0, -toPixels(touchStyle[side])))
  return new DOMRect(x - left!, y - top!, width + left! + right!, height + top! + bottom!)
}

/** Negative if the boxes overlap. */
function gapBetween(a: DOMRect, b: DOMRect): number {
  return Math.max(a.left - b.right, b.left - a.right, a.top - b.bottom, b.top - a.bottom)
}

function withGap({ x, y, width, height }: DOMRect): DOMRect {
  return new DOMRect(x - step, y - step, width + 2 * step, height + 2 * step)
}

function boundingBox(boxes: DOMRect[]): DOMRect {
  const [left, top] = [Math.min(...boxes.map((box) => box.left)), Math.min(...boxes.map((box) => box.top))]
  const right = Math.max(...boxes.map((box) => box.right))
  const bottom = Math.max(...boxes.map((box) => box.bottom))
  return new DOMRect(left, top, right - left, bottom - top)
}

/**
 * The areas beside the page, as obstacles for an element that was pushed over its edge to make room for a panel.
 * Without this, the element wouldn't move back. It has to fit on the page.
 */
function pageSideObstacles(box: DOMRect, { left, right, top, width, height }: DOMRect): DOMRect[] {
  const isOutside = Math.round(box.left) < left || Math.round(box.right) > right
  const half = width / 2
  return isOutside && box.width <= width
    ? [left - half, right].map((start) => new DOMRect(start, top, half, height))
    : []
}

/**
 * The shortest move after which some elements cover none of the others, preferably sideways. Undefined if none exists.
 */
function findFreeOffset(
  parts: DOMRect | DOMRect[],
  obstacles: DOMRect[],
  bounds: DOMRect,
  lastOffset = noOffset,
): Offset | undefined {
  const movingBoxes = [parts].flat()
  const outline = boundingBox(movingBoxes)
  // Ignore anything that covers nearly the whole page, such as a splash screen, because it will be closed.
  const maxArea = pageThreshold * bounds.width * bounds.height
  const boxes = obstacles.filter(({ width, height }) => width && height && width * height < maxArea)
  const isFree = (x: number, y: number) => {
    const hitIndex = boxes.findIndex(({ left, top, right, bottom }) =>
      movingBoxes.some(
        (part) =>
          left < part.right + x && right > part.left + x && top < part.bottom + y && bottom > part.top + y,
      ),
    )
    // The same box is probably also in the way one step farther, so test it first.
    if (hitIndex > 0) boxes.unshift(...boxes.splice(hitIndex, 1))
    return hitIndex < 0
  }
  // Start with the shortest moves, so that most of the others can be skipped.
  const getSteps = (before: number, after: number) => {
    const countSteps = (space: number) => Math.floor(Math.max(0, space) / step)
    const all = Array.from(
      { length: countSteps(before) + countSteps(after) + 1 },
      (_, n) => (n - countSteps(before)) * step,
    )
    return all.sort((a, b) => Math.abs(a) - Math.abs(b))
  }
  if (isFree(0, 0)) return noOffset
  const xSteps = getSteps(outline.left - bounds.left, bounds.right - outline.right)
  let best: Offset | undefined
  let shortest = Number.POSITIVE_INFINITY
  for (const y of getSteps(outline.top - bounds.top, bounds.bottom - outline.bottom))
    for (const x of xSteps) {
      const isLastOffset = x === lastOffset.x && y === lastOffset.y
      const length = Math.abs(x) + 4 * Math.abs(y) - (isLastOffset ? minImprovement : 0)
      if (length >= shortest || !isFree(x, y)) continue
      shortest = length
      best = { x, y }
    }
  return best
}
