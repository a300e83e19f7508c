import labelPanelButton from 'kesto/utils/labelPanelButton'
import { getPositionStyle } from 'kesto/utils/position'
import showIcon from 'kesto/utils/showIcon'
import { getVisibleWidgets } from 'themes/shared/PoolOpener'
import { getPositionBesideIcon } from 'themes/shared/positionBesideIcon'
import Control from 'toolkit/Control'
import Mover from 'toolkit/Mover'
import navigateWithArrows, { horizontalArrows } from 'toolkit/navigateWithArrows'
import IconItem from './IconItem'

const template = `
<section class="kesto-anchorbar-controller-group" role="dialog" hidden>
  <header class="title kesto-panel-title" data-attach-point="titleNode">
    <img class="widget-icon" alt="" data-attach-point="imageNode">
    <h2 class="title-label" data-attach-point="titleLabelNode"></h2>
    <button type="button" class="close-btn" data-attach-point="closeNode"></button>
  </header>
  <div class="kesto-panel-content" data-attach-point="containerNode"></div>
</section>`

/** A small movable window with an icon for each widget of a group. */
export default class GroupItems extends Control<{ groupItemClicked: IconItem }> {
  itemList: IconItem[]

  /** `icon` is the group's icon in the bar. */
  constructor(public icon: IconItem) {
    super({ template })
    const { config, color } = icon
    const titleNode = this.attached('titleNode')
    const closeNode = this.attached('closeNode')
    this.domNode.style.setProperty('--panel-colour', color)
    this.domNode.ariaLabel = this.attached('titleLabelNode').textContent = icon.domNode.ariaLabel
    showIcon(this.attached<HTMLImageElement>('imageNode'), config.icon)
    labelPanelButton(closeNode, 'close')
    this.listen(closeNode, 'click', () => this.close())
    this.listen(this.domNode, 'keydown', ({ key }) => {
      if (key === 'Escape') this.close()
    })
    this.itemList = getVisibleWidgets(config).map((widget, index) => this.own(new IconItem(widget, index)))
    for (const item of this.itemList) {
      item.placeAt(this)
      item.on('nodeClick', () => this.emit('groupItemClicked', item))
    }
    this.own(navigateWithArrows(this.containerNode, 'button', horizontalArrows))
    this.own(new Mover(this.domNode, { handle: titleNode, within: () => this.getLimits() }))
  }

  /** The window can extend beyond each side of the page by half its width. */
  private getLimits() {
    const { left, top, width, height } = document
      .getElementById(kestoConfig.layoutId)!
      .getBoundingClientRect()
    const overhang = this.domNode.offsetWidth / 2
    return { l: left - overhang, t: top, w: width + overhang * 2, h: height }
  }

  open(bar: HTMLElement): void {
    this.domNode.hidden = false
    this.icon.setOpened(true)
    const { domNode, icon } = this
    const position = getPositionBesideIcon(icon.domNode, bar, domNode.offsetWidth, domNode.parentElement!)
    Object.assign(domNode.style, getPositionStyle({ ...position, zIndex: 103 }))
    if (icon.domNode.matches(':focus-visible')) this.itemList[0]?.domNode.focus()
  }

  close(): void {
    const hadFocus = this.domNode.contains(document.activeElement)
    this.domNode.hidden = true
    this.icon.setOpened(false)
    if (hadFocus) this.icon.domNode.focus()
  }
}
