import type { DeniedItem } from './deniedItems'

/** The menu items that each option of the configuration turns off. */
const itemsByOption = {
  ZoomTo: ['zoomto'],
  Transparency: ['transparency'],
  EnableOrDisablePopup: ['controlPopup'],
  MoveupOrMovedown: ['moveup', 'movedown'],
  OpenAttributeTable: ['table'],
  DescriptionOrShowItemDetailsOrDownload: ['url'],
}

export type MenuOptions = Partial<Record<keyof typeof itemsByOption, boolean>>

export interface LayerListConfig extends Record<string, unknown> {
  /** Whether layers expand to show their legend. */
  showLegend?: boolean
  /** The items in the layers' menus. If missing, all are offered. */
  contextMenu?: MenuOptions
}

/** Options that are missing don't turn anything off. But if no option is on, there is no menu at all. */
export function deniedByConfig({ contextMenu = {} }: LayerListConfig): DeniedItem[] {
  const disabled = Object.entries(itemsByOption).filter(
    ([name]) => contextMenu[name as keyof MenuOptions] === false,
  )
  return disabled.flatMap(([, keys]) => keys.map((key) => ({ key, denyType: 'hidden' as const })))
}

export function hasMenu({ contextMenu }: LayerListConfig): boolean {
  return !contextMenu || Object.values(contextMenu).some(Boolean)
}
