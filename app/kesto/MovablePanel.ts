import Mover from 'toolkit/Mover'
import ResizeHandle from 'toolkit/ResizeHandle'
import BaseWidgetPanel from './BaseWidgetPanel'
import { containerOf } from './positioning'
import labelPanelButton from './utils/labelPanelButton'

/** In pixels. */
export interface Size {
  w: number
  h: number
}

export interface Box extends Size {
  l: number
  t: number
}

/** A panel over the map. On a desktop, the user can move it by its title, and resize it by its corner. */
export default abstract class MovablePanel extends BaseWidgetPanel {
  /** The smallest size that the user can give it. */
  abstract _originalBox: Size
  moveable?: Mover
  resizeHandle?: ResizeHandle
  /** How many pixels of the panel the user has pushed over the right edge. */
  protected overhang = 0
  #handle?: HTMLElement

  /** The element that the user drags the panel by, if any. */
  protected abstract get handle(): HTMLElement | undefined

  /** The part of its container that the panel may cover. */
  protected get availableArea(): Box {
    const { clientWidth: w, clientHeight: h } = containerOf(this.position)
    return { l: 0, t: 0, w, h }
  }

  /** Sets up the buttons of the title bar. Pressing one neither drags the panel nor activates it. */
  protected setUpButtons(
    buttons: [node: HTMLElement, name: 'close' | 'maximize' | 'fold', action: () => void][],
  ): void {
    for (const [node, name, action] of buttons) {
      labelPanelButton(node, name)
      this.listen(node, 'pointerdown', (event) => event.stopPropagation())
      this.listen(node, 'click', (event) => {
        event.stopPropagation()
        action()
      })
    }
  }

  /** Resets the panel, so that it reopens in its normal state. */
  override onClose(): void {
    if (this.windowState !== 'normal') super.onNormalize()
    super.onClose()
    this.setWindowState('normal')
    this.resize()
  }

  makeMoveable(): void {
    const { handle } = this
    if (this.#handle === handle) return
    this.disableMoveable()
    this.#handle = handle
    if (!handle) return
    this.moveable = new Mover(this.domNode, { handle, within: () => this.getDragArea() })
    this.moveable.on('first-move', () => this.onMoveStart())
    this.moveable.on('move-stop', () => this.onMoveStop())
  }

  /**
   * Where the panel can be dragged to. A quarter of its width stays visible, so that it can be dragged back; a folded
   * panel stays completely visible.
   */
  private getDragArea(): Box {
    const { left, top } = containerOf(this.position).getBoundingClientRect()
    const { l, t, w, h } = this.availableArea
    const maxOverhang = this.windowState === 'minimized' ? 0 : this.domNode.offsetWidth * 0.75
    return { l: left + l - maxOverhang, t: top + t, w: w + maxOverhang * 2, h }
  }

  disableMoveable(): void {
    this.moveable?.destroy()
    this.moveable = this.#handle = undefined
  }

  onMoveStart(): void {
    this.domNode.style.opacity = '0.9'
  }

  onMoveStop(): void {
    this.domNode.style.opacity = ''
  }

  makeResizable(): void {
    this.disableResizable()
    this.resizeHandle = new ResizeHandle({
      target: this.domNode,
      minWidth: this._originalBox.w,
      minHeight: this._originalBox.h,
      onResize: (size) => this.applySize(size),
      label: kestoNls.panel.resize,
    })
  }

  disableResizable(): void {
    this.resizeHandle?.destroy()
    this.resizeHandle = undefined
  }

  protected abstract applySize(size: Size): void

  override destroy(): void {
    this.disableMoveable()
    this.disableResizable()
    super.destroy()
  }
}

/**
 * Keeps a panel where the user left it, and moves it only as far as a smaller page requires. A panel that the user
 * pushed over an edge, by up to three quarters of its width, stays there.
 */
export function keepInside(box: Box, containerSize: Size, overhang = 0) {
  const [minLeft, maxLeft] = [Math.min(0, box.l), Math.max(0, containerSize.w - box.w) + overhang]
  const left = Math.max(minLeft, Math.min(box.l, maxLeft, containerSize.w - box.w / 4))
  const top = Math.max(0, Math.min(box.t, containerSize.h - box.h))
  return { left, top, width: box.w, height: box.h }
}
