import type { AppConfig, ConfigElement } from 'kesto/AppConfig'
import shared from 'kesto/shared/utils'
import { isEqual, reCreateObject } from 'kesto/utils/values'
import { toMapId } from './authored'

type Properties = Record<string, unknown>

/** A record as the application has it, and as it was written. */
interface Pair {
  derived: Properties
  written: Properties
}

/**
 * A configuration as it was written. The application works with another one that it derives from this. When that is
 * saved, unchanged properties get their written values back, and derived ones that weren't written are left out.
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
    const writtenElements = elementsOf(written)
    for (const [index, element] of elementsOf(derived).entries())
      this.elements.set(element.id, {
        derived: asProperties(element),
        written: asProperties(writtenElements[index]!),
      })
  }

  /** Returns what to save for the application's current configuration. */
  save(current: AppConfig): AppConfig {
    if (isEqual(current, this.derived)) return this.original
    const saved = reCreateObject(this.restore(current, this.derived, this.written)) as AppConfig
    this.addDependencies(saved, current)
    return saved
  }

  private restore(current: unknown, derived: unknown, written: unknown): unknown {
    if (isEqual(current, derived)) return written
    if (Array.isArray(current)) return current.map((entry) => this.restoreEntry(entry))
    return isRecord(current) && isRecord(derived) && isRecord(written)
      ? this.restoreRecord(current, { derived, written })
      : current
  }

  /** Elements are found by their IDs, wherever they were moved. */
  private restoreEntry(entry: unknown): unknown {
    const pair = isRecord(entry) ? this.elements.get(String(entry['id'])) : undefined
    return pair && isRecord(entry) && pair.derived['uri'] === entry['uri']
      ? this.restoreRecord(entry, pair)
      : entry
  }

  private restoreRecord(current: Properties, { derived, written }: Pair): Properties {
    // Save changed settings as a whole, with their version. Don't merge settings of two formats.
    const hasNewSettings = !isEqual(current['config'], derived['config'])
    const record: Properties = {}
    for (const key of new Set([...Object.keys(written), ...Object.keys(current)])) {
      const isCopied = hasNewSettings && (key === 'config' || key === 'version')
      const value = isCopied ? current[key] : this.restore(current[key], derived[key], written[key])
      if (value !== undefined) record[key] = value
    }
    return record
  }

  /** Adds properties that a change depends on. */
  private addDependencies(saved: AppConfig, current: AppConfig): void {
    const isSameTheme = current.theme?.name === this.derived.theme?.name
    const isSameOrder = isEqual(getOrder(current), getOrder(this.derived))
    const currentElements = elementsOf(current)
    const text = JSON.stringify(saved)
    const isLinked = currentElements.some(({ id }) => id !== toMapId(id))
    for (const [index, element] of elementsOf(saved).entries()) {
      const { id, index: elementIndex, panel } = currentElements[index]!
      // The application numbers elements that have no ID. If something refers to one, save its ID.
      if (isLinked || (!element.id && text.includes(JSON.stringify(id)))) element.id = id
      if ((isLinked || !isSameOrder) && elementIndex !== undefined) element.index = elementIndex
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
function getOrder(config: AppConfig): unknown {
  const entries: unknown[] = []
  shared.visitElement(config, ({ id, index }, { isOnScreen }) => {
    // References to tools on the map count even without an index: once such a tool is removed, the others need theirs.
    if (index !== undefined || id !== toMapId(id)) entries.push([id, index, isOnScreen])
  })
  return entries
}

function isRecord(value: unknown): value is Properties {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

function asProperties(element: ConfigElement): Properties {
  return element as unknown as Properties
}
