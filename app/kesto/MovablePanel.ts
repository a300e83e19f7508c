import Mover from 'toolkit/Mover'
import ResizeHandle from 'toolkit/ResizeHandle'
import BaseWidgetPanel from './BaseWidgetPanel'
import { containerOf } from './placing'
import nameButton from './utils/nameButton'

/** In pixels. */
export interface Size {
  w: number
  h: number
}

export interface Box extends Size {
  l: number
  t: number
}

/** Floats over the map: on a desktop the user moves it by its title, and makes it larger by its corner. */
export default abstract class MovablePanel extends BaseWidgetPanel {
  /** The smallest size that the user can give it. */
  abstract _originalBox: Size
  moveable?: Mover
  resizeHandle?: ResizeHandle
  /** By how much the user pushed it over the edge. */
  protected beyond = 0
  #handle?: HTMLElement

  /** What the user drags it by, if anything. */
  protected abstract get handle(): HTMLElement | undefined

  /** What of its container it may cover. */
  protected get room(): Box {
    const { clientWidth: w, clientHeight: h } = containerOf(this.position)
    return { l: 0, t: 0, w, h }
  }

  /** Buttons of the title bar; a press on one neither drags the panel nor makes it the active one. */
  protected wire(
    buttons: [node: HTMLElement, name: 'close' | 'maximize' | 'fold', action: () => void][],
  ): void {
    for (const [node, name, action] of buttons) {
      nameButton(node, name)
      this.listen(node, 'pointerdown', (event) => event.stopPropagation())
      this.listen(node, 'click', (event) => {
        event.stopPropagation()
        action()
      })
    }
  }

  /** Comes back in its normal state. */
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
    this.moveable = new Mover(this.domNode, { handle, within: () => this.limits() })
    this.moveable.on('first-move', () => this.onMoveStart())
    this.moveable.on('move-stop', () => this.onMoveStop())
  }

  /** A quarter of its width stays in reach, so that it can be dragged back; a folded one stays there whole. */
  private limits(): Box {
    const { left, top } = containerOf(this.position).getBoundingClientRect()
    const { l, t, w, h } = this.room
    const beyond = this.windowState === 'minimized' ? 0 : this.domNode.offsetWidth * 0.75
    return { l: left + l - beyond, t: top + t, w: w + beyond * 2, h }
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
      onResize: (size) => this.takeSize(size),
      label: kestoNls.panel.resize,
    })
  }

  disableResizable(): void {
    this.resizeHandle?.destroy()
    this.resizeHandle = undefined
  }

  protected abstract takeSize(size: Size): void

  override destroy(): void {
    this.disableMoveable()
    this.disableResizable()
    super.destroy()
  }
}

/**
 * Where the user left it, moved in by as much as a smaller page asks for. What the user pushed over an edge, by
 * three quarters at most, stays there.
 */
export function keepInside(box: Box, room: Size, beyond = 0) {
  const [least, most] = [Math.min(0, box.l), Math.max(0, room.w - box.w) + beyond]
  const left = Math.max(least, Math.min(box.l, most, room.w - box.w / 4))
  const top = Math.max(0, Math.min(box.t, room.h - box.h))
  return { left, top, width: box.w, height: box.h }
}
