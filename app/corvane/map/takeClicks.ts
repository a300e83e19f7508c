import type Handle from 'toolkit/Handle'
import type CorvaneMap from '../map'

/** A tool's claim to clicks on the map, until it is removed. */
export interface Clicks extends Handle {
  /** Whether they are the tool's now: another one may have been taken since. */
  readonly areMine: boolean
  /** The user is back at this tool. */
  takeAgain(): void
}

interface Tool {
  begin: () => Handle
  /** What it listens to and shows, while the clicks are its own. */
  work: Handle | null
  /** When the user took it. */
  time: number
}

interface Tools {
  /** The one that was taken last has the clicks. */
  stack: Tool[]
  /** Below them all are the pop-ups, where they are wanted. */
  hadPopups: boolean
}

const toolsOf = new WeakMap<CorvaneMap, Tools>()

/**
 * From now on clicks on the map are one tool's alone. `begin` starts to listen and shows that the tool is at work;
 * what it hands back is let go of when another tool is taken, and `begin` is called again when that one is put away.
 * Drawing toolbars do this by themselves. A tool that isn't ready at once tells the `time` when the user took it, as
 * `performance.now()` told it then: it waits below those that were taken since.
 */
export default function takeClicks(map: CorvaneMap, begin: () => Handle, time?: number): Clicks {
  const tools = toolsOf.get(map) ?? { stack: [], hadPopups: false }
  toolsOf.set(map, tools)
  const tool: Tool = { begin, work: null, time: 0 }
  const others = () => tools.stack.filter((other) => other !== tool)
  // Whoever is taken now goes first, whatever the clock says.
  const now = () => Math.max(performance.now(), tools.stack.at(-1)?.time ?? 0)
  const take = (time = now()) => {
    tool.time = time
    arrange(map, tools, [...others(), tool].sort(byTime))
  }
  take(time)
  return {
    get areMine() {
      return tools.stack.at(-1) === tool
    },
    takeAgain() {
      if (tools.stack.at(-1) !== tool) take()
    },
    remove: () => arrange(map, tools, others()),
  }
}

/**
 * Whether some tool has the map's clicks: what merely answers to them, as pop-ups do, doesn't then. With a `time`,
 * whether one was taken since.
 */
export function areClicksTaken(map: CorvaneMap, time = Number.NEGATIVE_INFINITY): boolean {
  const tool = toolsOf.get(map)?.stack.at(-1)
  return !!tool && tool.time > time
}

function byTime(a: Tool, b: Tool): number {
  return a.time - b.time
}

function arrange(map: CorvaneMap, tools: Tools, stack: Tool[]): void {
  const last = tools.stack.at(-1)
  tools.stack = stack
  if (stack.at(-1) === last) return
  if (!last) {
    tools.hadPopups = map.showInfoWindowOnClick
    map.setInfoWindowOnClick(false)
  }
  const { work } = last ?? {}
  if (last) last.work = null
  work?.remove()
  // Whoever hears that it has lost them may take or leave a tool.
  const next = tools.stack.at(-1)
  if (next) next.work ??= next.begin()
  else if (tools.hadPopups) map.setInfoWindowOnClick(true)
}
