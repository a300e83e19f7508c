import type Handle from 'toolkit/Handle'
import type CorvaneMap from '../map'

/** A tool's claim to clicks on the map, until it is removed. */
export interface Clicks extends Handle {
  /** Whether they are the tool's now: another one may have been taken since. */
  readonly areMine: boolean
  /** The user is back at this tool. */
  takeAgain(): void
}

interface Options {
  /** When the user took it, as `performance.now()` told it then, if it wasn't ready at once. */
  time?: number
  /** What of the page the tool is used by: while that can't be seen, the tool has no clicks. */
  node?: HTMLElement
}

interface Tool {
  begin: () => Handle
  node?: HTMLElement
  /** What it listens to and shows, while the clicks are its own. */
  work: Handle | null
  /** When the user took it. */
  time: number
}

interface Tools {
  /** The one that was taken last has the clicks, of those that can be seen. */
  stack: Tool[]
  /** Parts of the page that are out of sight. */
  hidden: WeakSet<Element>
  /** Below them all are the pop-ups, where they are wanted. */
  hadPopups: boolean
}

const known = new WeakMap<CorvaneMap, Tools>()

/**
 * From now on clicks on the map are one tool's alone. `begin` starts to listen and shows that the tool is at work;
 * what it hands back is let go of when another tool is taken, and `begin` is called again when that one is put away.
 * Drawing toolbars do this by themselves. A tool with a `time` waits below those that were taken since.
 */
export default function takeClicks(
  map: CorvaneMap,
  begin: () => Handle,
  { time, node }: Options = {},
): Clicks {
  const tools = toolsOf(map)
  const tool: Tool = { begin, node, work: null, time: 0 }
  const others = () => tools.stack.filter((other) => other !== tool)
  // Whoever is taken now goes first, whatever the clock says.
  const now = () => Math.max(performance.now(), tools.stack.at(-1)?.time ?? 0)
  const take = (time?: number) => {
    // A pop-up would lie over what one draws next. One that came while the tool wasn't ready is newer than that.
    if (time === undefined && !atWork(tools)) map.infoWindow.hide()
    tool.time = time ?? now()
    arrange(map, tools, () => [...others(), tool].sort(byTime))
  }
  take(time)
  return {
    get areMine() {
      return atWork(tools) === tool
    },
    takeAgain() {
      if (atWork(tools) !== tool) take()
    },
    remove: () => arrange(map, tools, others),
  }
}

/** Tools in a part of the page that went out of sight rest until it comes back. */
export function restTools(map: CorvaneMap, part: Element, isHidden: boolean): void {
  const tools = toolsOf(map)
  arrange(map, tools, () => {
    if (isHidden) tools.hidden.add(part)
    else tools.hidden.delete(part)
    return tools.stack
  })
}

/**
 * Whether some tool has the map's clicks: what merely answers to them, as pop-ups do, doesn't then. With a `time`,
 * whether one was taken since.
 */
export function areClicksTaken(map: CorvaneMap, time = Number.NEGATIVE_INFINITY): boolean {
  const tool = atWork(toolsOf(map))
  return !!tool && tool.time > time
}

function byTime(a: Tool, b: Tool): number {
  return a.time - b.time
}

function toolsOf(map: CorvaneMap): Tools {
  const tools = known.get(map) ?? { stack: [], hidden: new WeakSet(), hadPopups: false }
  known.set(map, tools)
  return tools
}

function atWork({ stack, hidden }: Tools): Tool | undefined {
  const isSeen = (node: Element | null | undefined): boolean =>
    !node || (!hidden.has(node) && isSeen(node.parentElement))
  return stack.findLast(({ node }) => isSeen(node))
}

function arrange(map: CorvaneMap, tools: Tools, change: () => Tool[]): void {
  const last = atWork(tools)
  tools.stack = change()
  if (atWork(tools) === last) return
  if (!last) {
    tools.hadPopups = map.showInfoWindowOnClick
    map.setInfoWindowOnClick(false)
  }
  const { work } = last ?? {}
  if (last) last.work = null
  work?.remove()
  // Whoever hears that it has lost them may take or leave a tool.
  const next = atWork(tools)
  if (next) next.work ??= next.begin()
  else if (tools.hadPopups) map.setInfoWindowOnClick(true)
}
