const duration = 200

/** Shows one panel at a time. The next one slides in and pushes the previous one out. */
export default class SlidingPanels {
  #moving: Animation[] = []

  constructor(
    private panels: HTMLElement[],
    private current = panels[0]!,
  ) {
    this.show(current)
  }

  /** Shows a panel without an animation. */
  show(panel: HTMLElement): void {
    for (const animation of this.#moving.splice(0)) animation.cancel()
    this.current = panel
    for (const other of this.panels) {
      other.hidden = other !== panel
      other.inert = false
    }
  }

  slide(panel: HTMLElement, way: 'forward' | 'back'): void {
    const last = this.current
    this.show(panel)
    if (last === panel || matchMedia('(prefers-reduced-motion: reduce)').matches) return
    const isToLeft = (way === 'forward') === (getComputedStyle(panel).direction === 'ltr')
    const [from, to] = isToLeft ? ['100%', '-100%'] : ['-100%', '100%']
    last.hidden = false
    last.inert = true
    const leaving = last.animate({ translate: ['0', to!] }, duration)
    this.#moving = [leaving, panel.animate({ translate: [from!, '0'] }, duration)]
    leaving.onfinish = () => this.show(panel)
  }
}
