import type { ConfigElement } from 'kesto/AppConfig'
import PoolHeader, { type IconNode } from 'themes/shared/header/PoolHeader'
import PopupTileNodes from './PopupTileNodes'

/** Like `PoolHeader`, but its icons and tiles don't have the names of their widgets. */
export default class Widget extends PoolHeader {
  protected override getMoreConfig(): ConfigElement {
    return { label: this.nls.more } as ConfigElement
  }

  override _createIconNode(config: ConfigElement): IconNode {
    const icon = super._createIconNode(config)
    delete icon.dataset['widgetName']
    return icon
  }

  protected override createMorePane(items: ConfigElement[]): PopupTileNodes {
    return new PopupTileNodes({ items, label: this.getMoreConfig().label })
  }
}
