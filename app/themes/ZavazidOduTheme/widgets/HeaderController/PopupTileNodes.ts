import FoldableTiles, { type TileNode } from 'themes/FoldableTheme/widgets/HeaderController/PopupTileNodes'

export default class PopupTileNodes extends FoldableTiles {
  override createItemNode(index: number, pageNode: HTMLElement): TileNode {
    const tile = super.createItemNode(index, pageNode)
    delete tile.dataset['widgetName']
    return tile
  }
}
