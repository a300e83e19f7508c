/*
 * Lays out a list of items in blocks, optionally grouped under section titles, and slides them up
 * and down inside a container with a CSS transform. Touch gestures, the wheel, keys and focus
 * changes have an effect between enableTouchScroll and disableTouchScroll, which attach and remove
 * the listeners. The position is kept in contentOffsetY, which #scrollTo writes together with the
 * transform, so the two stay in step. A mostly sideways gesture doesn't scroll but ends in a swipe
 * event.
 */
import '../css/touchControls.css'
import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import showMarkup from 'toolkit/showMarkup'
import _TouchBase, { type TouchGesture } from './_TouchBase'
import { clampToBounds, getFlickMotion, type Motion } from './scrolling'
import { createItemNode, getElement, type TouchItem } from './touchItems'

export interface InfoViewEvents {
  create: { items: TouchItem[] }
  'swipe-left': object
  'swipe-right': object
}

/**
 * An item's section is an index into sections. Items without an index, or with one outside the
 * list, go into the first section.
 */
export interface InfoViewOptions {
  items: TouchItem[]
  sections?: { title?: string }[]
}

/** Pixels that an arrow key scrolls by. */
const lineHeight = 40

/** A list of blocks that scrolls with the finger, and keeps moving after a flick. */
export default class InfoView extends Evented<InfoViewEvents> {
  readonly declaredClass = 'corvane.controls.InfoView'
  onCreate = this.hook<[items: TouchItem[]]>('create', 'items')
  onSwipeLeft = this.hook('swipe-left')
  onSwipeRight = this.hook('swipe-right')

  readonly container: HTMLElement
  /** 0 at the top, negative further down. */
  contentOffsetY = 0
  /**
   * The caller's own array, not a copy, and getItems hands out the same one.
   */
  #items: TouchItem[]
  #content = document.createElement('div')
  #touch: _TouchBase
  #scrollListeners: Handle | null = null
  /**
   * Where and when the current touch began. Moves are computed from here instead of being added
   * up.
   */
  #start = { offset: 0, time: 0, y: 0 }
  /**
   * Stays null until the first move of a touch, which settles it for the rest of that touch.
   */
  #direction: 'vertical' | 'horizontal' | null = null

  constructor({ items, sections }: InfoViewOptions, node: HTMLElement | string) {
    super()
    this.container = getElement(node)
    this.container.classList.add('corvaneMobileInfoView')
    this.#items = items
    // An empty sections array counts as none, so there is at least one block to fall back on
    // below.
    const blocks = sections?.length ? sections.map(createSection) : [document.createElement('div')]
    for (const [index, item] of items.entries()) {
      const block = document.createElement('div')
      block.className = 'corvaneMobileInfoViewItem'
      if (item.style) block.style.cssText = item.style
      block.append(createItemNode(item, index))
      ;(blocks[item.section ?? 0] ?? blocks[0]!).append(block)
    }
    this.#content.append(...blocks)
    // Elements that the container already holds stay, after the content.
    this.container.prepend(this.#content)
    this.#touch = new _TouchBase(this.container)
  }

  startup(): void {
    this.onCreate(this.#items)
    this.animateTo()
  }

  getItems(): TouchItem[] {
    return this.#items
  }

  setPreventDefault(prevent: boolean): void {
    this.#touch.setPreventDefault(prevent)
  }

  enableTouchScroll(): void {
    this.#touch.setPreventDefault(true)
    // Without this, a second call would leave two sets of listeners, and a wheel turn would scroll
    // twice as far.
    this.#scrollListeners?.remove()
    // An element such as a div receives key events only if it or something inside it can have the
    // focus.
    this.container.tabIndex = 0
    this.#scrollListeners = handles(
      this.#touch.on('touch-start', (event) => this.#handleStart(event)),
      this.#touch.on('touch-move', (event) => this.#handleMove(event)),
      this.#touch.on('touch-end', (event) => this.#handleEnd(event)),
      // To show an element that gets the focus, the browser scrolls the container. Move the content instead.
      listen(this.container, 'scroll', () => {
        const { scrollTop } = this.container
        if (!scrollTop) return
        // Setting scrollTop fires another scroll event, which ends at the check above because
        // scrollTop is then 0. With an offset of -100 and a scrollTop of 30, the content moves to
        // -130, if the bounds allow it.
        this.container.scrollTop = 0
        this.#scrollBy(-scrollTop)
      }),
      // A narrow window can also be on a desktop computer, so support the wheel and the keyboard.
      listen(this.container, 'wheel', (event) => this.#scrollBy(-event.deltaY)),
      listen(this.container, 'keydown', (event) => {
        // A page is one line shorter than the view, so a line stays in sight: a view of 300 pixels
        // moves by 260.
        const pageHeight = this.container.clientHeight - lineHeight
        const steps: Record<string, number> = {
          ArrowDown: -lineHeight,
          ArrowUp: lineHeight,
          PageDown: -pageHeight,
          PageUp: pageHeight,
        }
        if (steps[event.key]) this.#scrollBy(steps[event.key]!)
      }),
    )
  }

  disableTouchScroll(): void {
    this.#scrollListeners?.remove()
    this.#scrollListeners = null
    this.#touch.setPreventDefault(false)
    this.animateTo()
  }

  /** Scrolls to the top immediately, whatever the offset. */
  animateTo(_offset?: number): void {
    this.#scrollTo({ target: 0, duration: 0 })
  }

  /**
   * Also takes the container out of the page, although the caller may have supplied it.
   */
  destroy(): void {
    this.#scrollListeners?.remove()
    this.#touch.destroy()
    this.#items = []
    this.container.remove()
  }

  /**
   * Measured at each use, so the bounds follow a container or content that has changed its size.
   */
  get #heights() {
    return { view: this.container.clientHeight, content: this.#content.scrollHeight }
  }

  /**
   * Applies the target unchecked, so callers that need it within the bounds clamp it first. During
   * an animation contentOffsetY already holds the end position, not the one on the screen.
   */
  #scrollTo({ target, duration }: Motion): void {
    this.contentOffsetY = target
    this.#content.style.transition = `transform ${duration}ms cubic-bezier(0, 0.3, 0.6, 1)`
    this.#content.style.transform = `translate3d(0, ${target}px, 0)`
  }

  #scrollBy(pixels: number): void {
    const { target } = clampToBounds(this.contentOffsetY + pixels, this.#heights)
    this.#scrollTo({ target, duration: 0 })
  }

  #handleStart({ clientY }: TouchGesture): void {
    this.#content.style.transitionDuration = '0s'
    this.#direction = null
    this.#start = { offset: this.contentOffsetY, time: performance.now(), y: clientY }
  }

  #handleMove({ clientY, curX = 0, curY = 0 }: TouchGesture): void {
    // Equal distances count as horizontal. A first move of 3 across and 5 down makes the touch
    // vertical, and it keeps scrolling even if the finger then veers sideways.
    this.#direction ??= Math.abs(curY) > Math.abs(curX) ? 'vertical' : 'horizontal'
    // Not clamped, so a drag can pull the content past its ends until the finger lifts. A touch
    // that began at y 300 with an offset of -100 gives -150 when the finger is at 250.
    if (this.#direction === 'vertical')
      this.#scrollTo({ target: clientY - this.#start.y + this.#start.offset, duration: 0 })
  }

  #handleEnd({ curY = 0, swipeDirection }: TouchGesture): void {
    // After a touch without a move the direction is null, and neither branch runs. If a vertical
    // drag yields no flick motion, clamping brings content that was pulled too far back to its
    // nearest end.
    if (this.#direction === 'vertical') {
      const time = performance.now() - this.#start.time
      this.#scrollTo(
        getFlickMotion(this.contentOffsetY, curY, time, this.#heights) ??
          clampToBounds(this.contentOffsetY, this.#heights),
      )
    } else if (this.#direction && swipeDirection === 'left') this.onSwipeLeft()
    else if (this.#direction && swipeDirection === 'right') this.onSwipeRight()
  }
}

/**
 * The head is added even without a title. Item blocks are appended later and so follow it.
 */
function createSection({ title }: { title?: string }): HTMLElement {
  const block = document.createElement('div')
  block.className = 'corvaneMobileInfoViewSection'
  const head = document.createElement('div')
  showMarkup(head, title)
  block.append(head)
  return block
}
