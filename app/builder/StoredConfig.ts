import type { AppConfig, ConfigElement } from 'kesto/AppConfig'
import shared from 'kesto/shared/utils'
import { isEqual, reCreateObject } from 'kesto/utils/values'
import { onMap } from './made'

type Keyed = Record<string, unknown>

/** A record as the application has it, and as it was written. */
interface Pair {
  derived: Keyed
  written: Keyed
}

/**
 * A configuration as it was written. The application works with another one that it derives from this. Saving keeps
 * everything that wasn't changed as it was written, and doesn't add what was left out.
 */
export default class StoredConfig {
  private elements = new Map<string, Pair>()

  /**
   * `written` is in the current format, `derived` is what the application made of it, and `original` is what it was
   * before any upgrade.
   */
  constructor(
    private written: AppConfig,
    private derived: AppConfig,
    private original: AppConfig,
  ) {
    const mine = elementsOf(written)
    for (const [index, element] of elementsOf(derived).entries())
      this.elements.set(element.id, { derived: keyed(element), written: keyed(mine[index]!) })
  }

  /** Returns what to save for the application's current configuration. */
  save(now: AppConfig): AppConfig {
    if (isEqual(now, this.derived)) return this.original
    const saved = reCreateObject(this.back(now, this.derived, this.written)) as AppConfig
    this.complete(saved, now)
    return saved
  }

  private back(now: unknown, derived: unknown, written: unknown): unknown {
    if (isEqual(now, derived)) return written
    if (Array.isArray(now)) return now.map((entry) => this.backOfEntry(entry))
    return isRecord(now) && isRecord(derived) && isRecord(written)
      ? this.backOfRecord(now, { derived, written })
      : now
  }

  /** Elements are found by their IDs, wherever they were moved. */
  private backOfEntry(entry: unknown): unknown {
    const known = isRecord(entry) ? this.elements.get(String(entry['id'])) : undefined
    return known && isRecord(entry) && known.derived['uri'] === entry['uri']
      ? this.backOfRecord(entry, known)
      : entry
  }

  private backOfRecord(now: Keyed, { derived, written }: Pair): Keyed {
    // Save changed settings as a whole, with their version. Don't merge settings of two formats.
    const isSetUp = !isEqual(now['config'], derived['config'])
    const record: Keyed = {}
    for (const key of new Set([...Object.keys(written), ...Object.keys(now)])) {
      const isTaken = isSetUp && (key === 'config' || key === 'version')
      const value = isTaken ? now[key] : this.back(now[key], derived[key], written[key])
      if (value !== undefined) record[key] = value
    }
    return record
  }

  /** Adds properties that a change depends on. */
  private complete(saved: AppConfig, now: AppConfig): void {
    const isSameTheme = now.theme?.name === this.derived.theme?.name
    const isSameOrder = isEqual(orderOf(now), orderOf(this.derived))
    const live = elementsOf(now)
    const text = JSON.stringify(saved)
    const isLinked = live.some(({ id }) => id !== onMap(id))
    for (const [index, element] of elementsOf(saved).entries()) {
      const { id, index: place, panel } = live[index]!
      // The application numbers elements that have no ID. If something refers to one, save its ID.
      if (isLinked || (!element.id && text.includes(JSON.stringify(id)))) element.id = id
      if ((isLinked || !isSameOrder) && place !== undefined) element.index = place
      if (!isSameTheme && !panel) delete element.panel
    }
  }
}

function elementsOf(config: Pick<AppConfig, 'widgetOnScreen' | 'widgetPool'>): ConfigElement[] {
  const elements: ConfigElement[] = []
  shared.visitElement(config as AppConfig, (element) => elements.push(element))
  return elements
}

/**
 * The order of all elements, including menu tools that a theme shows on the map. If it changes, all indexes are saved.
 */
function orderOf(config: AppConfig): unknown {
  const places: unknown[] = []
  shared.visitElement(config, ({ id, index }, { isOnScreen }) => {
    // References to tools on the map count even without an index: once such a tool is removed, the others need theirs.
    if (index !== undefined || id !== onMap(id)) places.push([id, index, isOnScreen])
  })
  return places
}

function isRecord(value: unknown): value is Keyed {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

function keyed(element: ConfigElement): Keyed {
  return element as unknown as Keyed
}
