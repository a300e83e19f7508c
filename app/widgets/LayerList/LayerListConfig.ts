import type { DeniedItem } from './deniedItems'

/** The menu items that each option of the configuration turns off. */
const itemsOfSwitches = {
  ZoomTo: ['zoomto'],
  Transparency: ['transparency'],
  EnableOrDisablePopup: ['controlPopup'],
  MoveupOrMovedown: ['moveup', 'movedown'],
  OpenAttributeTable: ['table'],
  DescriptionOrShowItemDetailsOrDownload: ['url'],
}

export type MenuSwitches = Partial<Record<keyof typeof itemsOfSwitches, boolean>>

export interface LayerListConfig extends Record<string, unknown> {
  /** Whether layers expand to show their legend. */
  showLegend?: boolean
  /** The items in the layers' menus. If missing, all are offered. */
  contextMenu?: MenuSwitches
}

/** Options that are missing don't turn anything off. But if no option is on, there is no menu at all. */
export function deniedByConfig({ contextMenu = {} }: LayerListConfig): DeniedItem[] {
  const off = Object.entries(itemsOfSwitches).filter(
    ([name]) => contextMenu[name as keyof MenuSwitches] === false,
  )
  return off.flatMap(([, keys]) => keys.map((key) => ({ key, denyType: 'hidden' as const })))
}

export function offersMenu({ contextMenu }: LayerListConfig): boolean {
  return !contextMenu || Object.values(contextMenu).some(Boolean)
}
