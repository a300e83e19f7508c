import type { ConfigElement } from 'kesto/AppConfig'
import SharedTiles, { type PopupTileOptions } from 'themes/shared/header/PopupTileNodes'
import { isNarrowPage } from './mapArea'

interface Options extends PopupTileOptions {
  /** All elements of the controller, those in the header included. */
  numWidget: ConfigElement[]
}

/** A movement shorter than this is a press. */
const shortestSwipe = 30

/** The tiles of the elements without an icon; a swipe turns the pages. */
export default class PopupTileNodes extends SharedTiles {
  numWidget: ConfigElement[]
  private shownPage = 0

  constructor({ numWidget, ...options }: Options) {
    super(options)
    this.numWidget = numWidget
    this.domNode.style.touchAction = 'pan-y'
    this.turnBySwipe()
  }

  get maximumPages(): number {
    return this.pages.length
  }

  override _selectPage(page: number): void {
    this.shownPage = page
    super._selectPage(page)
  }

  override createItemNode(index: number, pageNode: HTMLElement): HTMLElement {
    const tile = super.createItemNode(index, pageNode)
    delete tile.dataset['widgetName']
    return tile
  }

  override resize(): void {
    super.resize()
    const isRoomy = !appInfo.isRunInMobile && !isNarrowPage()
    if (isRoomy && this.numWidget.length <= 8) this.hide()
  }

  private turnBySwipe(): void {
    let start: PointerEvent | undefined
    let isSwipe = false
    this.listen(this.domNode, 'pointerdown', (event) => {
      start = event
      isSwipe = false
    })
    this.listen(this.domNode, 'pointercancel', () => (start = undefined))
    // With a mouse, the swipe may end beside the tiles.
    this.listen(window, 'pointerup', (event) => {
      if (!start || event.pointerId !== start.pointerId) return
      const distance = event.clientX - start.clientX
      isSwipe = Math.abs(distance) >= shortestSwipe
      start = undefined
      const page = this.shownPage - Math.sign(distance)
      if (isSwipe && this.pages[page]) this._selectPage(page)
    })
    // The tile under the finger isn't meant; one chosen by keyboard is.
    const ignore = (event: MouseEvent) => isSwipe && event.detail && event.stopPropagation()
    this.listen(this.domNode, 'click', ignore, { capture: true })
  }
}
