/*
 * Slides a prompt in from an edge of the page, and out again after a click or ten seconds. `show`
 * starts both the slide and the timer; `hide` works only once the slide has finished and
 * `currentState` is 1. A pointer over the prompt stops the timer, and when it leaves, a full new
 * wait begins.
 */
import Control from 'toolkit/Control'
import { type RunningAnimation, slide } from 'toolkit/fade'
import { getOverlayContainer } from 'toolkit/openModal'
import './css/appStatePopup.css'

const template = `
<section class="kesto-appstate-popup" aria-label="\${title}">
  <header class="appstate-header">
    <h2 class="appstate-title">\${title}</h2>
    <button type="button" class="appstate-close" data-attach-point="closeNode" aria-label="\${close}"></button>
  </header>
  <button type="button" class="appstate-tips" data-attach-point="offerNode">\${restoreMap}</button>
</section>`

const slideTime = 1000
const displayTime = 10_000

/** Offers to restore the map as the user left it, and disappears after a while. */
export default class AppStatePopup extends Control<{ applyAppState: object }> {
  declaredClass = 'kesto.controls.AppStatePopup'
  /** 1 once it has fully slid in. */
  currentState: 0 | 1 = 0
  timeoutHandler?: ReturnType<typeof setTimeout>
  #isPhone = appInfo.isRunInMobile
  #isHovered = false
  #animation?: RunningAnimation

  constructor({ nls }: { nls: { title: string; restoreMap: string } }) {
    super({ template, texts: { close: kestoNls.panel.close, ...nls } })
    this.domNode.classList.toggle('mobile', this.#isPhone)
    this.listen(this.attached('offerNode'), 'click', () => {
      this.emit('applyAppState', {})
      this.hide()
    })
    this.listen(this.attached('closeNode'), 'click', () => this.hide())
    this.listen(this.domNode, 'pointerenter', () => this.setHovered(true))
    this.listen(this.domNode, 'pointerleave', () => this.setHovered(false))
    // Restart the timer when a dialog closes, because the user may have been busy with the dialog.
    const restartTimer = () => this.timeoutHandler && this.startTimer()
    // The `close` event of a dialog doesn't bubble, so the document gets it only in the capture
    // phase.
    this.listen(document, 'close', restartTimer, { capture: true })
    this.own({
      remove: () => {
        this.stopTimer()
        this.#animation?.cancel()
      },
    })
  }

  show(): void {
    this.domNode.style.display = 'block'
    this.slide(true, () => {
      this.currentState = 1
      // If the pointer came and went during the slide, the timer stopped. Start it again.
      if (!this.#isHovered && !this.timeoutHandler) this.startTimer()
    })
    // The ten seconds include the slide of one second, so the prompt rests in place for about
    // nine.
    this.startTimer()
  }

  /** Does nothing while the prompt is still sliding in. */
  hide(): void {
    if (this.currentState === 0) return
    this.stopTimer()
    // Set before the slide out, so that a second `hide` returns at once and a pointer that leaves
    // now starts no timer.
    this.currentState = 0
    this.slide(false, () => {
      this.domNode.style.display = 'none'
    })
  }

  private setHovered(isHovered: boolean): void {
    this.#isHovered = isHovered
    if (isHovered) this.stopTimer()
    else if (this.currentState === 1 && !this.timeoutHandler) this.startTimer()
  }

  private startTimer(): void {
    this.stopTimer()
    this.timeoutHandler = setTimeout(() => {
      this.timeoutHandler = undefined
      // While overlays belong somewhere other than the body, the prompt stays and waits ten more
      // seconds.
      if (getOverlayContainer() === document.body) this.hide()
      else this.startTimer()
    }, displayTime)
  }

  private stopTimer(): void {
    clearTimeout(this.timeoutHandler)
    // The other methods take an undefined handle to mean that no timer is pending, so it must be
    // reset here.
    this.timeoutHandler = undefined
  }

  private slide(isShown: boolean, then: () => void): void {
    this.domNode.classList.toggle('leaves', !isShown)
    // On a phone the prompt moves between -120 and 0 at the top, elsewhere between -100 and 10 at
    // the bottom.
    const [edge, hiddenOffset, shownOffset] = this.#isPhone
      ? (['top', -120, 0] as const)
      : (['bottom', -100, 10] as const)
    this.#animation?.cancel()
    const animation = slide(this.domNode, { [edge]: isShown ? shownOffset : hiddenOffset }, slideTime)
    this.#animation = animation
    // A slide that didn't complete skips `then`, so it can't set a state that no longer applies.
    void animation.finished.then((isComplete) => isComplete && !this.destroyed && then())
  }
}
