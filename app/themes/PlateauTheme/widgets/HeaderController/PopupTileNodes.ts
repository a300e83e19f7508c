import type { ConfigElement } from 'kesto/AppConfig'
import SharedTiles, { type PopupTileOptions } from 'themes/shared/header/PopupTileNodes'
import { isNarrowPage } from './mapArea'

interface Options extends PopupTileOptions {
  /** All elements of the controller, including those with an icon in the header. */
  numWidget: ConfigElement[]
}

/** A shorter movement, in pixels, counts as a press. */
const minSwipe = 30

/** Tiles for the elements that have no icon in the header. Swiping turns the pages. */
export default class PopupTileNodes extends SharedTiles {
  numWidget: ConfigElement[]
  private currentPage = 0

  constructor({ numWidget, ...options }: Options) {
    super(options)
    this.numWidget = numWidget
    this.domNode.style.touchAction = 'pan-y'
    this.enableSwiping()
  }

  get maximumPages(): number {
    return this.pages.length
  }

  override _selectPage(page: number): void {
    this.currentPage = page
    super._selectPage(page)
  }

  override createItemNode(index: number, pageNode: HTMLElement): HTMLElement {
    const tile = super.createItemNode(index, pageNode)
    delete tile.dataset['widgetName']
    return tile
  }

  override resize(): void {
    super.resize()
    const isWidePage = !appInfo.isRunInMobile && !isNarrowPage()
    if (isWidePage && this.numWidget.length <= 8) this.hide()
  }

  private enableSwiping(): void {
    let start: PointerEvent | undefined
    let isSwipe = false
    this.listen(this.domNode, 'pointerdown', (event) => {
      start = event
      isSwipe = false
    })
    this.listen(this.domNode, 'pointercancel', () => (start = undefined))
    // With a mouse, a swipe can end outside the tiles.
    this.listen(window, 'pointerup', (event) => {
      if (!start || event.pointerId !== start.pointerId) return
      const distance = event.clientX - start.clientX
      isSwipe = Math.abs(distance) >= minSwipe
      start = undefined
      const page = this.currentPage - Math.sign(distance)
      if (isSwipe && this.pages[page]) this._selectPage(page)
    })
    // A swipe must not select the tile under the finger. Clicks by keyboard still count: their `detail` is 0.
    const ignore = (event: MouseEvent) => isSwipe && event.detail && event.stopPropagation()
    this.listen(this.domNode, 'click', ignore, { capture: true })
  }
}
