const duration = 200

/** Shows one panel at a time. The next one slides in and pushes the previous one out. */
export default class SlidingPanels {
  #animations: Animation[] = []

  constructor(
    private panels: HTMLElement[],
    private current = panels[0]!,
  ) {
    this.show(current)
  }

  /** Shows a panel without an animation. */
  show(panel: HTMLElement): void {
    for (const animation of this.#animations.splice(0)) animation.cancel()
    this.current = panel
    for (const other of this.panels) {
      other.hidden = other !== panel
      other.inert = false
    }
  }

  slide(panel: HTMLElement, direction: 'forward' | 'back'): void {
    const previous = this.current
    this.show(panel)
    if (previous === panel || matchMedia('(prefers-reduced-motion: reduce)').matches) return
    const movesLeft = (direction === 'forward') === (getComputedStyle(panel).direction === 'ltr')
    const [from, to] = movesLeft ? ['100%', '-100%'] : ['-100%', '100%']
    previous.hidden = false
    previous.inert = true
    const exitAnimation = previous.animate({ translate: ['0', to!] }, duration)
    this.#animations = [exitAnimation, panel.animate({ translate: [from!, '0'] }, duration)]
    exitAnimation.onfinish = () => this.show(panel)
  }
}
