import SharedTiles, { type TileNode } from 'themes/shared/header/PopupTileNodes'

export default class PopupTileNodes extends SharedTiles {
  override createItemNode(index: number, pageNode: HTMLElement): TileNode {
    const tile = super.createItemNode(index, pageNode)
    delete tile.dataset['widgetName']
    return tile
  }
}
