import SharedTiles from 'themes/shared/header/PopupTileNodes'

export default class PopupTileNodes extends SharedTiles {
  override createItemNode(index: number, pageNode: HTMLElement): HTMLElement {
    const tile = super.createItemNode(index, pageNode)
    delete tile.dataset['widgetName']
    return tile
  }
}
