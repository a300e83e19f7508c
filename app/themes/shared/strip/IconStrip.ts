import type { ConfigElement } from 'kesto/AppConfig'
import showIcon from 'kesto/utils/showIcon'
import onPress from 'themes/shared/onPress'
import Control from 'toolkit/Control'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import navigateWithArrows, { horizontalArrows } from 'toolkit/navigateWithArrows'
import './css/style.css'

interface Options {
  /** For screen readers. */
  label: string
  /** The width and height of an icon's cell, in pixels. */
  cellSize: number
  /** The earlier name of `cellSize`, which copies of our themes may still use. */
  cell?: number
}

const template = `
<div class="kesto-icon-strip">
  <div class="window" data-attach-point="windowNode">
    <div class="strip" role="toolbar" aria-label="\${label}" data-attach-point="containerNode"></div>
  </div>
  <div class="navigation" id="pages" data-attach-point="pagesNode"></div>
</div>`

/**
 * A row of icons, one for each element of a pool. Those that don't fit are on further pages, with a dot for each page.
 */
export default class IconStrip extends Control<{ select: ConfigElement }> {
  page = 0
  private cellSize: number
  private icons: HTMLButtonElement[] = []
  private iconsPerPage = 1
  private windowNode = this.attached('windowNode')
  private pagesNode = this.attached('pagesNode')

  constructor(options: Options) {
    super({ template, texts: options })
    this.cellSize = options.cellSize ?? options.cell
    this.domNode.style.setProperty('--cell-size', `${this.cellSize}px`)
    this.own(navigateWithArrows(this.containerNode, '.icon-node', horizontalArrows))
    this.listen(this.containerNode, 'focusin', ({ target }) => this.reveal(target as HTMLButtonElement))
    this.watchSize(() => this.resize(), this.domNode)
  }

  show(elements: ConfigElement[]): void {
    this.icons = elements.map((element) => this.makeIcon(element))
    this.containerNode.replaceChildren(...this.icons)
    this.resize()
  }

  private makeIcon(element: ConfigElement): HTMLButtonElement {
    const { id, label = '', icon: iconUrl } = element
    const icon = make('button', 'icon-node', {
      type: 'button',
      title: stripHTML(label),
      ariaPressed: 'false',
    })
    icon.setAttribute('settingId', id)
    icon.append(showIcon(make('img', '', { alt: '' }), iconUrl))
    onPress(icon, () => this.emit('select', element))
    return icon
  }

  iconOf(id: string): HTMLButtonElement | undefined {
    return this.icons.find((icon) => icon.getAttribute('settingId') === id)
  }

  /** The earlier name of `markOpen`, which copies of our themes may still use. */
  mark(ids: string[]): void {
    this.markOpen(ids)
  }

  /** Marks the icons of open elements. If one was opened elsewhere, turns to the page with its icon. */
  markOpen(ids: string[]): void {
    for (const icon of this.icons) {
      const isOpen = ids.includes(icon.getAttribute('settingId')!)
      if (isOpen && icon.ariaPressed === 'false' && this.domNode.clientWidth) this.reveal(icon)
      icon.classList.toggle('icon-node-active', isOpen)
      icon.ariaPressed = String(isOpen)
    }
  }

  /** A hidden strip stays on its page. */
  override resize(): void {
    const iconsPerPage = Math.floor(this.domNode.clientWidth / this.cellSize)
    if (iconsPerPage < 1) return
    this.iconsPerPage = iconsPerPage
    this.windowNode.style.inlineSize = `${iconsPerPage * this.cellSize}px`
    const pageCount = Math.ceil(this.icons.length / iconsPerPage)
    const dotCount = pageCount > 1 ? pageCount : 0
    if (this.pagesNode.childElementCount !== dotCount)
      this.pagesNode.replaceChildren(
        ...Array.from({ length: dotCount }, (_, page) => this.makeDot(page, dotCount)),
      )
    this.showPage(this.page < pageCount ? this.page : 0)
  }

  private makeDot(page: number, count: number): HTMLElement {
    const ariaLabel = `${page + 1} / ${count}`
    const dot = make('button', 'dot', { type: 'button', id: `page${page}`, ariaLabel })
    dot.addEventListener('click', () => this.showPage(page))
    return dot
  }

  showPage(page: number): void {
    this.page = page
    const firstIndex = page * this.iconsPerPage
    const offset = firstIndex * this.cellSize
    this.containerNode.style.translate = `${isRTL ? offset : -offset}px`
    for (const [index, dot] of [...this.pagesNode.children].entries()) {
      dot.classList.toggle('active', index === page)
      dot.ariaCurrent = String(index === page)
    }
    // The Tab key has to lead to a visible icon.
    const shown = this.icons.slice(firstIndex, firstIndex + this.iconsPerPage)
    if (shown.some(({ tabIndex }) => tabIndex === 0)) return
    for (const icon of this.icons) icon.tabIndex = icon === shown[0] ? 0 : -1
  }

  reveal(icon: HTMLButtonElement): void {
    const page = Math.floor(this.icons.indexOf(icon) / this.iconsPerPage)
    if (page >= 0 && page !== this.page) this.showPage(page)
  }
}
