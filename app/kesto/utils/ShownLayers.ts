import type LayerInfo from '../LayerInfos/LayerInfo'

interface Change {
  /** Whether the layer was visible before any tool changed it. */
  wasVisible: boolean
  /** Whether a tool has changed the layer. If not, later changes are the user's, and stay. */
  isChanged: boolean
  /** What each tool wants. The most recent one is last. */
  wishes: Map<ShownLayers, boolean>
}

const changes = new Map<LayerInfo, Change>()

/** Shows or hides layers only while a tool needs it. If several tools do, the most recent one counts. */
export default class ShownLayers {
  /** Whether the layer is visible apart from what tools want. This is what the application stores. */
  static isVisibleWithout(info: Pick<LayerInfo, 'isVisible'>): boolean {
    const change = changes.get(info as LayerInfo)
    return change?.isChanged ? change.wasVisible : info.isVisible()
  }

  /** Whether the map would show the layer if no tool had changed anything. */
  static isShownWithout(info: LayerInfo): boolean {
    const line = lineOf(info)
    const isChanged = line.some((part) => changes.get(part)?.isChanged)
    return isChanged ? line.every(ShownLayers.isVisibleWithout) : info.isShowInMap()
  }

  /** Shows the layers and all groups that contain them. */
  show(infos: LayerInfo[]): void {
    for (const part of infos.flatMap(lineOf)) this.set(part, true)
  }

  set(info: LayerInfo, isShown: boolean): void {
    const change = changes.get(info) ?? { wasVisible: info.isVisible(), isChanged: false, wishes: new Map() }
    changes.set(info, change)
    change.wishes.delete(this)
    change.wishes.set(this, isShown)
    if (info.isVisible() === isShown) return
    change.isChanged = true
    info.setTopLayerVisible(isShown)
  }

  restore(): void {
    for (const [info, { wasVisible, isChanged, wishes }] of changes) {
      if (!wishes.delete(this)) continue
      if (!wishes.size) changes.delete(info)
      const wanted = [...wishes.values()].at(-1) ?? wasVisible
      if (isChanged && info.isVisible() !== wanted) info.setTopLayerVisible(wanted)
    }
  }
}

/** A layer and all groups that contain it. */
function lineOf(info: LayerInfo): LayerInfo[] {
  return info.parentLayerInfo ? [info, ...lineOf(info.parentLayerInfo)] : [info]
}
