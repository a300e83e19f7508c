import type Handle from 'toolkit/Handle'
import type CorvaneMap from '../map'

/** A tool's claim to clicks on the map, until it is removed. */
export interface Clicks extends Handle {
  /** Whether the tool has the clicks now: another one may have taken them since. */
  readonly isActive: boolean
  /** Takes the clicks back when the user returns to the tool. */
  reclaim(): void
}

interface Options {
  /** When the user selected the tool, by `performance.now()`, if it had to load first. */
  time?: number
  /** The tool's element on the page. While it is hidden, the tool gets no clicks. */
  node?: HTMLElement
}

interface Tool {
  activate: () => Handle
  node?: HTMLElement
  /** What `activate` returned, while the tool has the clicks. */
  handle: Handle | null
  /** When the user selected the tool. */
  time: number
}

interface Tools {
  /** In the order in which they were taken: the last one that is visible has the clicks. */
  stack: Tool[]
  /** The hidden parts of the page. */
  hidden: WeakSet<Element>
  /** Whether clicks opened pop-ups before a tool took them, and will again after the last one. */
  hadPopups: boolean
}

const toolsByMap = new WeakMap<CorvaneMap, Tools>()

/**
 * Gives all clicks on the map to one tool. `activate` starts to listen and shows that the tool is active; the handle
 * that it returns is removed when another tool takes the clicks, and `activate` is called again once that one is done.
 * Drawing toolbars do this by themselves. A tool with a `time` waits below those that were taken after it.
 */
export default function takeClicks(
  map: CorvaneMap,
  activate: () => Handle,
  { time, node }: Options = {},
): Clicks {
  const tools = toolsOf(map)
  const tool: Tool = { activate, node, handle: null, time: 0 }
  const others = () => tools.stack.filter((other) => other !== tool)
  // Never earlier than the last tool's time, so that this tool always ends up on top.
  const now = () => Math.max(performance.now(), tools.stack.at(-1)?.time ?? 0)
  const take = (time?: number) => {
    // A pop-up would cover what the user draws next. One that opened while the tool was still loading stays.
    if (time === undefined && !findActiveTool(tools)) map.infoWindow.hide()
    tool.time = time ?? now()
    updateStack(map, tools, () => [...others(), tool].sort(byTime))
  }
  take(time)
  return {
    get isActive() {
      return findActiveTool(tools) === tool
    },
    reclaim() {
      if (findActiveTool(tools) !== tool) take()
    },
    remove: () => updateStack(map, tools, others),
  }
}

/** Suspends the tools in a part of the page while that is hidden. */
export function pauseTools(map: CorvaneMap, container: Element, isHidden: boolean): void {
  const tools = toolsOf(map)
  updateStack(map, tools, () => {
    if (isHidden) tools.hidden.add(container)
    else tools.hidden.delete(container)
    return tools.stack
  })
}

/**
 * Whether a tool has the map's clicks, so that pop-ups and the like must ignore them. With a `time`, whether that tool
 * was taken after it.
 */
export function areClicksTaken(map: CorvaneMap, time = Number.NEGATIVE_INFINITY): boolean {
  const tool = findActiveTool(toolsOf(map))
  return !!tool && tool.time > time
}

function byTime(a: Tool, b: Tool): number {
  return a.time - b.time
}

function toolsOf(map: CorvaneMap): Tools {
  const tools = toolsByMap.get(map) ?? { stack: [], hidden: new WeakSet(), hadPopups: false }
  toolsByMap.set(map, tools)
  return tools
}

function findActiveTool({ stack, hidden }: Tools): Tool | undefined {
  const isVisible = (node: Element | null | undefined): boolean =>
    !node || (!hidden.has(node) && isVisible(node.parentElement))
  return stack.findLast(({ node }) => isVisible(node))
}

function updateStack(map: CorvaneMap, tools: Tools, change: () => Tool[]): void {
  const previous = findActiveTool(tools)
  tools.stack = change()
  if (findActiveTool(tools) === previous) return
  if (!previous) {
    tools.hadPopups = map.showInfoWindowOnClick
    map.setInfoWindowOnClick(false)
  }
  const { handle } = previous ?? {}
  if (previous) previous.handle = null
  handle?.remove()
  // `remove` may itself have taken or removed a tool, so look again.
  const next = findActiveTool(tools)
  if (next) next.handle ??= next.activate()
  else if (tools.hadPopups) map.setInfoWindowOnClick(true)
}
