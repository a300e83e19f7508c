import type { AppConfig, GroupElement, PanelConfig, Position, WidgetElement } from '../AppConfig'
import { reCreateObject } from './values'

const lengths = ['left', 'top', 'right', 'bottom', 'width', 'height'] as const
const paddings = ['padding', 'paddingLeft', 'paddingRight', 'paddingTop', 'paddingBottom'] as const

export type PositionStyle = Partial<
  Record<(typeof lengths)[number] | (typeof paddings)[number] | 'zIndex', string>
>

/** Converts a position to a style, mirrored on right-to-left pages. */
export function getPositionStyle(position?: Position | null): PositionStyle {
  if (!position) return {}
  const record = globalThis.isRTL ? mirror(position) : position
  const style: PositionStyle = {}
  for (const name of lengths) style[name] = toLength(record[name], 'auto')
  for (const name of paddings) style[name] = toLength(record[name], '0')
  style.zIndex = record.zIndex === undefined ? 'auto' : String(record.zIndex)
  return style
}

function toLength(value: number | string | undefined, fallback: string): string {
  return value === undefined ? fallback : typeof value === 'number' ? `${value}px` : value
}

function mirror(position: Position): Position {
  const { left, right, paddingLeft, paddingRight, ...rest } = position
  const mirrored: Position = { ...rest }
  if (left !== undefined) mirrored.right = left
  if (right !== undefined) mirrored.left = right
  if (paddingLeft !== undefined) mirrored.paddingRight = paddingLeft
  if (paddingRight !== undefined) mirrored.paddingLeft = paddingRight
  return mirrored
}

/** The positions in a theme's layout. Widgets and groups are lists, or records by key. */
export interface LayoutConfig {
  widgetOnScreen?: {
    widgets?: { position?: Position }[] | Record<string, { position?: Position }>
    groups?: { panel?: PanelConfig }[] | Record<string, { panel?: PanelConfig }>
  }
  widgetPool?: { panel?: PanelConfig }
  map?: { position?: Position }
  mobileLayout?: Record<string, unknown>
}

/** A copy of the configuration with the positions of another layout. */
export function mixinAppConfigPosition(appConfig: AppConfig, layoutConfig?: LayoutConfig | null): AppConfig {
  const config = reCreateObject(appConfig)
  if (!layoutConfig) return config
  const layout = reCreateObject(layoutConfig)
  const { widgets: widgetLayouts, groups: groupLayouts } = layout.widgetOnScreen ?? {}

  for (const [index, widget] of (config.widgetOnScreen?.widgets ?? []).entries()) {
    const widgetLayout = pick<{ position?: Position }>(widgetLayouts, index, keyOfWidget(widget, index))
    if (widgetLayout?.position) widget.position = withRelativeTo(widgetLayout.position)
  }
  for (const [index, group] of (config.widgetOnScreen?.groups ?? []).entries()) {
    const groupLayout = pick<{ panel?: PanelConfig }>(groupLayouts, index, keyOfGroup(group, index))
    if (groupLayout?.panel?.position)
      group.panel = { ...group.panel, position: withRelativeTo(groupLayout.panel.position) }
  }
  if (layout.map?.position) config.map = { ...config.map, position: layout.map.position }
  if (layout.widgetPool?.panel && config.widgetPool?.panel) {
    const { position } = layout.widgetPool.panel
    config.widgetPool.panel.position = position && withRelativeTo(position)
  }
  if (layout.mobileLayout) config.mobileLayout = layout.mobileLayout
  return config
}

function keyOfWidget(widget: WidgetElement, index: number): string {
  return widget.uri || `ph_${index}`
}

function keyOfGroup(group: GroupElement, index: number): string {
  return group.label || `g_${index}`
}

function pick<T>(entries: T[] | Record<string, T> | undefined, index: number, key: string): T | undefined {
  return Array.isArray(entries) ? entries[index] : entries?.[key]
}

function withRelativeTo(position: Position): Position {
  return { ...position, relativeTo: position.relativeTo ?? 'map' }
}
