import BaseWidgetFrame from 'kesto/BaseWidgetFrame'
import { foldable, template } from 'themes/shared/panels/foldable/FoldableSection'
import 'themes/shared/panels/foldable/css/style.css'

/** The frame of one of several widgets. The widget stays active while the frame is folded to its title. */
export default class BoxFrame extends foldable(BaseWidgetFrame) {
  override titleHeight = appInfo.isRunInMobile ? 40 : 30

  constructor(label = '') {
    super({ template, baseClass: 'foldable-widget-frame box-frame' })
    this.label = label
    this.titleLabelNode.ariaLevel = '3'
    this.createFoldableBtn()
  }

  protected override showFolded(): void {
    super.showFolded()
    this.domNode.classList.toggle('collapsed', this.folded)
  }
}
