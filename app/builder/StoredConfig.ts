import type { AppConfig, ConfigElement } from 'kesto/AppConfig'
import shared from 'kesto/shared/utils'
import { isEqual, reCreateObject } from 'kesto/utils/values'
import { onMap } from './made'

type Keyed = Record<string, unknown>

/** A record as the page has it and as it was written. */
interface Pair {
  derived: Keyed
  written: Keyed
}

/**
 * A configuration as it was written, which nobody touches. The application lives on what it derives from it; on the
 * way back all that nobody changed meanwhile is again what was written, and what was left out stays so.
 */
export default class StoredConfig {
  private elements = new Map<string, Pair>()

  /**
   * `written` has the form of today, `derived` is what the application made of it, and `original` what was there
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

  /** What is to be stored of the application's configuration as it is now. */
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

  /** Elements are known by their ids, wherever they were moved. */
  private backOfEntry(entry: unknown): unknown {
    const known = isRecord(entry) ? this.elements.get(String(entry['id'])) : undefined
    return known && isRecord(entry) && known.derived['uri'] === entry['uri']
      ? this.backOfRecord(entry, known)
      : entry
  }

  private backOfRecord(now: Keyed, { derived, written }: Pair): Keyed {
    // A widget's settings and their version belong together, and aren't put together from two forms.
    const isSetUp = !isEqual(now['config'], derived['config'])
    const record: Keyed = {}
    for (const key of new Set([...Object.keys(written), ...Object.keys(now)])) {
      const isTaken = isSetUp && (key === 'config' || key === 'version')
      const value = isTaken ? now[key] : this.back(now[key], derived[key], written[key])
      if (value !== undefined) record[key] = value
    }
    return record
  }

  /** What makes sense only together with what was changed. */
  private complete(saved: AppConfig, now: AppConfig): void {
    const isSameTheme = now.theme?.name === this.derived.theme?.name
    const isSameOrder = isEqual(orderOf(now), orderOf(this.derived))
    const live = elementsOf(now)
    const text = JSON.stringify(saved)
    const isLinked = live.some(({ id }) => id !== onMap(id))
    for (const [index, element] of elementsOf(saved).entries()) {
      const { id, index: place, panel } = live[index]!
      // The application counts elements that have no ids, and what refers to one has to find it again.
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

/** The menu's places count for all of it or for none, also where a theme shows its tools on the map. */
function orderOf(config: AppConfig): unknown {
  const places: unknown[] = []
  shared.visitElement(config, ({ id, index }, { isOnScreen }) => {
    // What refers to the map counts without a place, too: once it is gone, the others need theirs.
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
