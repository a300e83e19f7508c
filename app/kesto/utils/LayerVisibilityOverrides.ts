import type LayerInfo from '../LayerInfos/LayerInfo'

interface Change {
  /** Whether the layer was visible before any tool changed it. */
  wasVisible: boolean
  /** Whether a tool has changed the layer. If not, later changes are the user's, and stay. */
  isChanged: boolean
  /** What each tool wants. The most recent one is last. */
  requests: Map<LayerVisibilityOverrides, boolean>
}

const changes = new Map<LayerInfo, Change>()

/** Shows or hides layers only while a tool needs it. If several tools do, the most recent one counts. */
export default class LayerVisibilityOverrides {
  /** Whether the layer is visible apart from what tools want. This is what the application stores. */
  static isVisibleWithoutTools(info: Pick<LayerInfo, 'isVisible'>): boolean {
    const change = changes.get(info as LayerInfo)
    return change?.isChanged ? change.wasVisible : info.isVisible()
  }

  /** Whether the map would show the layer if no tool had changed anything. */
  static isShownWithoutTools(info: LayerInfo): boolean {
    const infos = withParents(info)
    const isChanged = infos.some((part) => changes.get(part)?.isChanged)
    return isChanged ? infos.every(LayerVisibilityOverrides.isVisibleWithoutTools) : info.isShowInMap()
  }

  /** Shows the layers and all groups that contain them. */
  show(infos: LayerInfo[]): void {
    for (const info of infos.flatMap(withParents)) this.set(info, true)
  }

  set(info: LayerInfo, isShown: boolean): void {
    const change = changes.get(info) ?? {
      wasVisible: info.isVisible(),
      isChanged: false,
      requests: new Map(),
    }
    changes.set(info, change)
    change.requests.delete(this)
    change.requests.set(this, isShown)
    if (info.isVisible() === isShown) return
    change.isChanged = true
    info.setTopLayerVisible(isShown)
  }

  restore(): void {
    for (const [info, { wasVisible, isChanged, requests }] of changes) {
      if (!requests.delete(this)) continue
      if (!requests.size) changes.delete(info)
      const visible = [...requests.values()].at(-1) ?? wasVisible
      if (isChanged && info.isVisible() !== visible) info.setTopLayerVisible(visible)
    }
  }
}

/** A layer and all groups that contain it. */
function withParents(info: LayerInfo): LayerInfo[] {
  return info.parentLayerInfo ? [info, ...withParents(info.parentLayerInfo)] : [info]
}
