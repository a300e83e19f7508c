import type { DeniedItem } from './deniedItems'

/** The keys of the menu's items that each switch of the configuration removes. */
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
  /** Layers unfold to their legend. */
  showLegend?: boolean
  /** What the layers' menus offer; without it, everything. */
  contextMenu?: MenuSwitches
}

/** Switches that aren't there deny nothing, while one of the others is on. */
export function deniedByConfig({ contextMenu = {} }: LayerListConfig): DeniedItem[] {
  const off = Object.entries(itemsOfSwitches).filter(
    ([name]) => contextMenu[name as keyof MenuSwitches] === false,
  )
  return off.flatMap(([, keys]) => keys.map((key) => ({ key, denyType: 'hidden' as const })))
}

export function offersMenu({ contextMenu }: LayerListConfig): boolean {
  return !contextMenu || Object.values(contextMenu).some(Boolean)
}
