/*
 * Places a foldable panel either in a strip at the right edge of the layout element or, on phones
 * and for on-screen panels, where the base class puts it. `isInStrip` decides both the container
 * and the position, so the two must keep using the same test.
 */
import type BaseWidgetPanel from 'kesto/BaseWidgetPanel'
import { corners, type PhonePosition } from 'kesto/PanelManager'
import toPagePosition from 'themes/shared/panels/docked/toPagePosition'
import FoldablePanel from 'themes/shared/panels/foldable/FoldablePanel'
import { plateau } from './FoldableSection'
import FoldableWidgetFrame from './FoldableWidgetFrame'

/** Fills the strip beside the map that the header makes room for. */
export default class Panel extends plateau(FoldablePanel) {
  constructor(options: ConstructorParameters<typeof FoldablePanel>[0]) {
    super(options)
    this.domNode.classList.add('plateau')
  }

  /** On-screen panels have the position that the layout specifies. */
  private get isInStrip(): boolean {
    return !appInfo.isRunInMobile && !this.config.isOnScreen
  }

  /**
   * The test here is `isOnScreen` alone, not `isInStrip`, so positions are converted on phones as
   * well.
   */
  override setPosition(position: BaseWidgetPanel['position'], container?: HTMLElement | string): void {
    super.setPosition(this.config.isOnScreen ? position : toPagePosition(position), container)
  }

  override getPanelPosition(): PhonePosition {
    const position = super.getPanelPosition()
    // `left: undefined` overrides a `left` from the spread, so that `right` and `width` alone
    // place the panel. The 360 has to equal `panelWidth` in mapArea.ts, or the map leaves a gap or
    // lies under the panel.
    return this.isInStrip
      ? { ...position, left: undefined, right: 0, width: 360, borderRadiusStyle: corners() }
      : position
  }

  protected override getContainer(): HTMLElement {
    return this.isInStrip ? document.getElementById(kestoConfig.layoutId)! : super.getContainer()
  }

  protected override createFoldableFrame(
    options: ConstructorParameters<typeof FoldableWidgetFrame>[0],
  ): FoldableWidgetFrame {
    return new FoldableWidgetFrame(options)
  }
}
