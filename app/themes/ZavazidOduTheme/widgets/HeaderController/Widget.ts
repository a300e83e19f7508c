import type { ConfigElement } from 'kesto/AppConfig'
import type { IconNode } from 'themes/FoldableTheme/widgets/HeaderController/PoolOpener'
import FoldableWidget from 'themes/FoldableTheme/widgets/HeaderController/Widget'
import PopupTileNodes from './PopupTileNodes'

/** The same header, whose icons and tiles don't tell the names of their widgets. */
export default class Widget extends FoldableWidget {
  protected override getMoreConfig(): ConfigElement {
    return { label: String(this.nls['more']) } as ConfigElement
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
