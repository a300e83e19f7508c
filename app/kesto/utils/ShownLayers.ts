import type LayerInfo from '../LayerInfos/LayerInfo'

interface Change {
  /** Whether the layer was shown before any tool came. */
  wasVisible: boolean
  /** What was chosen since is the user's as long as no tool has changed anything. */
  isChanged: boolean
  /** What each tool wants, the last one last. */
  wishes: Map<ShownLayers, boolean>
}

const changes = new Map<LayerInfo, Change>()

/** Layers that are shown or hidden only as long as a tool tells of them; of several tools the last one counts. */
export default class ShownLayers {
  /** What the application remembers of a layer: nothing that only a tool wants. */
  static isVisibleWithout(info: Pick<LayerInfo, 'isVisible'>): boolean {
    const change = changes.get(info as LayerInfo)
    return change?.isChanged ? change.wasVisible : info.isVisible()
  }

  /** Whether the map would show the layer if no tool wanted anything. */
  static isShownWithout(info: LayerInfo): boolean {
    const line = lineOf(info)
    const isChanged = line.some((part) => changes.get(part)?.isChanged)
    return isChanged ? line.every(ShownLayers.isVisibleWithout) : info.isShowInMap()
  }

  /** With all that they stand in. */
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

/** A layer and all that it stands in. */
function lineOf(info: LayerInfo): LayerInfo[] {
  return info.parentLayerInfo ? [info, ...lineOf(info.parentLayerInfo)] : [info]
}
