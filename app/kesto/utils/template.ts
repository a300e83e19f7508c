import { escapeHTML } from 'toolkit/template'
import type { AppConfig } from '../AppConfig'
import shared from '../shared/utils'
import { deleteMapOptions } from './mapOptions'
import { reCreateObject } from './values'

type Keyed = Record<string, unknown>

function isRecord(value: unknown): value is Keyed {
  return typeof value === 'object' && value !== null
}

/** Merges `b` into a copy of `a`: records member by member, and lists of plain values without duplicates. */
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

/** The value of a member. If it is a list, the entry at the segment's index. */
function getMember(owner: unknown, { key, index }: Segment): unknown {
  // Paths come from outside, so they must not reach inherited members.
  const member = isRecord(owner) && Object.hasOwn(owner, key) ? owner[key] : undefined
  return Array.isArray(member) ? member[index] : member
}

/**
 * Reads, writes, or deletes a member by a path such as "app_links[1]_label". The first segment only names the object. A
 * path with "--" at the end deletes if `value` is true.
 */
export function accessValueByPath(object: unknown, path: string, value?: unknown): unknown {
  const isDeletion = path.endsWith('--')
  const segments = (isDeletion ? path.slice(0, -2) : path).split('_').map(toSegment)
  const last = segments.at(-1)!
  const owner = segments.slice(1, -1).reduce<unknown>(getMember, object)
  if (!isRecord(owner) || ['__proto__', 'constructor', 'prototype'].includes(last.key)) return undefined
  const member = owner[last.key]
  if (isDeletion) {
    if (value !== true) return undefined
    if (Array.isArray(member)) member.splice(last.index, 1)
    else delete owner[last.key]
    return undefined
  }
  if (value === undefined) return getMember(owner, last)
  if (Array.isArray(member) && !Array.isArray(value)) member[last.index] = value
  else owner[last.key] = value
  return undefined
}

/** The position of a pattern in a text, and the position just after the next closing character. */
export function getSearchRange(
  text: string,
  pattern: string,
  closing: string,
): { firstPos: number; lastPos: number } {
  const firstPos = text.indexOf(pattern)
  const end = firstPos < 0 ? -1 : text.indexOf(closing, firstPos)
  return { firstPos: end < 0 ? -1 : firstPos, lastPos: end + 1 }
}

/** Like `accessValueByPath`, but "groups[id]" and "widgets[id]" find an element anywhere in the configuration. */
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

/** Merges the values that a template's user has chosen into the configuration, in place. */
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
    // Titles are HTML, but the item's properties are plain text.
    if (title) config.title ??= escapeHTML(title)
    if (snippet) config.subtitle ??= escapeHTML(snippet)
  }
  for (const [path, value] of Object.entries(values)) mergeAt(accessConfigValueByPath, config, path, value)
  return config
}

/** Like `mergeTemplateAppConfigToAppConfig`, but for one widget's settings, which may have been loaded later. */
export function mergeTemplateValuesToWidgetConfig(
  widgetId: string,
  config: Keyed | undefined,
  { values = {} }: TemplateData,
): Keyed | undefined {
  const element = { config: reCreateObject(config ?? {}) }
  const prefix = `widgets[${widgetId}]_`
  const widgetValues = Object.entries(values).flatMap(([path, value]) => {
    const [, rest] = path.replaceAll('/', '_').split(prefix)
    return rest?.startsWith('config_') ? [[`widgets_${rest}`, value] as const] : []
  })
  for (const [path, value] of widgetValues) mergeAt(accessValueByPath, element, path, value)
  return widgetValues.length ? element.config : config
}

/** Merges records and lists into existing ones. Any other value replaces the old one. */
function mergeAt<T>(
  access: (object: T, path: string, value?: unknown) => unknown,
  object: T,
  path: string,
  value: unknown,
): void {
  if (value === undefined || value === null) return
  const old = access(object, path)
  access(object, path, isRecord(old) ? mergeObjectsDeep(old, reCreateObject(value)) : value)
}
