import { escapeHTML } from 'toolkit/template'
import type { AppConfig } from '../AppConfig'
import shared from '../shared/utils'
import { deleteMapOptions } from './mapOptions'
import { reCreateObject } from './values'

type Keyed = Record<string, unknown>

function isRecord(value: unknown): value is Keyed {
  return typeof value === 'object' && value !== null
}

/** Lists of plain values are united, records merged member by member; neither given value changes. */
export function mergeObjectsDeep(a: unknown, b: unknown): unknown {
  if (Array.isArray(b)) {
    const merged: unknown[] = Array.isArray(a) ? [...a] : []
    for (const [index, value] of b.entries()) {
      if (merged[index] === undefined) merged[index] = value
      else if (isRecord(value)) merged[index] = mergeObjectsDeep(merged[index], value)
      else if (!merged.includes(value)) merged.push(value)
    }
    return merged
  }
  if (!isRecord(b)) return b
  const merged: Keyed = isRecord(a) ? { ...a } : {}
  for (const [key, value] of Object.entries(b)) {
    merged[key] = isRecord(value) && merged[key] != null ? mergeObjectsDeep(merged[key], value) : value
  }
  return merged
}

interface Segment {
  key: string
  index: number
}

function toSegment(text: string): Segment {
  const [, key, index] = /^([^[]*)(?:\[(\d+)\])?/.exec(text)!
  return { key: key!, index: Number(index ?? 0) }
}

/** A member's value: of a list, the entry at the segment's index. */
function step(owner: unknown, { key, index }: Segment): unknown {
  // Only a record's own members; a path is outside text.
  const member = isRecord(owner) && Object.hasOwn(owner, key) ? owner[key] : undefined
  return Array.isArray(member) ? member[index] : member
}

/**
 * Reads, writes or deletes by a path such as "app_links[1]_label"; the first segment only names the object.
 * "--" at the end deletes when the value is true.
 */
export function accessValueByPath(object: unknown, path: string, value?: unknown): unknown {
  const isDeletion = path.endsWith('--')
  const segments = (isDeletion ? path.slice(0, -2) : path).split('_').map(toSegment)
  const last = segments.at(-1)!
  const owner = segments.slice(1, -1).reduce<unknown>(step, object)
  if (!isRecord(owner) || ['__proto__', 'constructor', 'prototype'].includes(last.key)) return undefined
  const member = owner[last.key]
  if (isDeletion) {
    if (value !== true) return undefined
    if (Array.isArray(member)) member.splice(last.index, 1)
    else delete owner[last.key]
    return undefined
  }
  if (value === undefined) return step(owner, last)
  if (Array.isArray(member) && !Array.isArray(value)) member[last.index] = value
  else owner[last.key] = value
  return undefined
}

/** Where a pattern begins in a text, and the place just past the closing character after it. */
export function getSearchRange(
  text: string,
  pattern: string,
  closing: string,
): { firstPos: number; lastPos: number } {
  const firstPos = text.indexOf(pattern)
  const end = firstPos < 0 ? -1 : text.indexOf(closing, firstPos)
  return { firstPos: end < 0 ? -1 : firstPos, lastPos: end + 1 }
}

/** The same with segments "groups[id]" and "widgets[id]", which name an element wherever it stands. */
export function accessConfigValueByPath(config: AppConfig, path: string, value?: unknown): unknown {
  let object: unknown = config
  let rest = path.replaceAll('/', '_')
  for (const list of ['groups', 'widgets']) {
    const { firstPos, lastPos } = getSearchRange(rest, `${list}[`, ']')
    if (firstPos < 0) continue
    const id = rest.slice(firstPos + list.length + 1, lastPos - 1)
    const element = shared.getConfigElementById(config, id)
    if (!element) return undefined
    object = element
    rest = `${list}_${rest.slice(lastPos + 1)}`
  }
  return accessValueByPath(object, rest, value)
}

interface TemplateData {
  values?: Keyed & { webmap?: string }
  [member: string]: unknown
}

/** Lays the values that a template's user has chosen over the configuration, in place. */
export function mergeTemplateAppConfigToAppConfig(
  config: AppConfig,
  data: TemplateData,
  webMapItem?: object,
): AppConfig {
  const { webmap, ...values } = data.values ?? {}
  if (webmap && webmap !== config.map.itemId) {
    if (config.map.mapOptions) deleteMapOptions(config.map.mapOptions)
    config.map.itemId = webmap
    const { title, snippet } = (webMapItem ?? {}) as { title?: string; snippet?: string }
    // Titles are markup, and what an item says of itself is none.
    if (title) config.title ??= escapeHTML(title)
    if (snippet) config.subtitle ??= escapeHTML(snippet)
  }
  for (const [path, value] of Object.entries(values)) lay(accessConfigValueByPath, config, path, value)
  return config
}

/** The same for one widget's settings, which weren't there yet when they lie in a file. */
export function mergeTemplateValuesToWidgetConfig(
  widgetId: string,
  config: Keyed | undefined,
  { values = {} }: TemplateData,
): Keyed | undefined {
  const element = { config: reCreateObject(config ?? {}) }
  const start = `widgets[${widgetId}]_`
  const own = Object.entries(values).flatMap(([path, value]) => {
    const [, rest] = path.replaceAll('/', '_').split(start)
    return rest?.startsWith('config_') ? [[`widgets_${rest}`, value] as const] : []
  })
  for (const [path, value] of own) lay(accessValueByPath, element, path, value)
  return own.length ? element.config : config
}

/** Chosen records complete those that are there; any other value takes their place. */
function lay<T>(
  access: (object: T, path: string, value?: unknown) => unknown,
  object: T,
  path: string,
  value: unknown,
): void {
  if (value === undefined || value === null) return
  const old = access(object, path)
  access(object, path, isRecord(old) ? mergeObjectsDeep(old, reCreateObject(value)) : value)
}
