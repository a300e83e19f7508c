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
 * Drawing toolbars do this by themselves.
 */
export default function takeClicks(map: CorvaneMap, begin: () => Handle): Clicks {
  const tool: Tool = { begin, work: null }
  const take = () => {
    const tools = toolsOf.get(map) ?? { stack: [], hadPopups: false }
    const { stack } = tools
    toolsOf.set(map, tools)
    if (stack.at(-1) === tool) return
    if (!stack.length) {
      tools.hadPopups = map.showInfoWindowOnClick
      map.setInfoWindowOnClick(false)
    }
    rest(stack.at(-1))
    tools.stack = [...stack.filter((other) => other !== tool), tool]
    tool.work = tool.begin()
  }
  take()
  return {
    get areMine() {
      return toolsOf.get(map)?.stack.at(-1) === tool
    },
    takeAgain: take,
    remove() {
      const tools = toolsOf.get(map)!
      const { stack } = tools
      if (!stack.includes(tool)) return
      const last = stack.at(-1)
      tools.stack = stack.filter((other) => other !== tool)
      rest(tool)
      const next = tools.stack.at(-1)
      if (!next && tools.hadPopups) map.setInfoWindowOnClick(true)
      if (last === tool && next) next.work = next.begin()
    },
  }
}

/** Whether some tool has the map's clicks: what merely answers to them, as pop-ups do, doesn't then. */
export function areClicksTaken(map: CorvaneMap): boolean {
  return !!toolsOf.get(map)?.stack.length
}

function rest(tool: Tool | undefined): void {
  const work = tool?.work
  if (tool) tool.work = null
  work?.remove()
}
