import { after } from 'toolkit/aspect'
import Base, { type ArgumentsOf } from 'toolkit/Evented'

/** For each event, the names of the hook's arguments in the event's record, or `true` if the argument is the record. */
export type EventMap = Record<string, string[] | true>

/**
 * Base class for classes whose hooks are plain methods. After `registerConnectEvents`, calling `onDrawEnd(geometry)`
 * also emits "draw-end", with the fields that `_eventMap` lists. Each event in `_eventMap` gets a hook, even if the
 * class doesn't declare one.
 */
// biome-ignore lint/suspicious/noExplicitAny: each class has different events
export default class Evented<Events extends object = Record<string, any>> extends Base<Events> {
  declare _eventMap?: EventMap

  /** Call this at the end of the constructor of the class that defines the events. */
  registerConnectEvents(): void {
    const host = this as unknown as Record<string, (...args: unknown[]) => void>
    for (const name of new Set([...hooksOf(this), ...Object.keys(this._eventMap ?? {}).map(hookOf)])) {
      const event = eventOf(name)
      after(host, name, (...args: unknown[]) => {
        const names = this._eventMap?.[event] ?? []
        const record =
          names === true ? args[0] : Object.fromEntries(names.map((field, index) => [field, args[index]]))
        this.emit(event as keyof Events & string, ...([record] as ArgumentsOf<Events[keyof Events & string]>))
      })
    }
  }
}

/** The event of a hook: "draw-end" for "onDrawEnd". */
function eventOf(hook: string): string {
  return hook
    .slice(2)
    .replace(/(?<!^)[A-Z]/g, '-$&')
    .toLowerCase()
}

function hookOf(event: string): string {
  return `on-${event}`.replace(/-(.)/g, (_, letter: string) => letter.toUpperCase())
}

function hooksOf(target: object): Set<string> {
  const names = new Set<string>()
  for (let level = target; level && level !== Base.prototype; level = Object.getPrototypeOf(level)) {
    for (const name of Object.getOwnPropertyNames(level)) if (/^on[A-Z]/.test(name)) names.add(name)
  }
  return names
}
