import labelPanelButton from 'kesto/utils/labelPanelButton'
import Control from 'toolkit/Control'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'

export const template = `
<section class="kesto-foldable-section">
  <header class="title" data-attach-point="titleNode">
    <div class="title-label" role="heading" aria-level="2" data-attach-point="titleLabelNode"></div>
  </header>
  <div class="kesto-panel-content" data-attach-point="containerNode"></div>
</section>`

// biome-ignore lint/suspicious/noExplicitAny: a class can be extended whatever its constructor accepts
type Class<T> = new (...options: any[]) => T

/** Adds a title that folds the control. The control has to use the template above. */
export function foldable<T extends Class<Control>>(Base: T) {
  return class extends Base {
    declare width?: string
    declare titleHeight?: number
    declare label?: string
    foldableNode?: HTMLButtonElement
    #folded = false
    #foldEnable = false
    titleNode = this.attached('titleNode')
    titleLabelNode = this.attached('titleLabelNode')

    get folded(): boolean {
      return this.#folded
    }

    set folded(folded: boolean) {
      this.#folded = folded
      this.showFolded()
    }

    /** Whether a click folds or unfolds the control. */
    get foldEnable(): boolean {
      return this.#foldEnable
    }

    set foldEnable(isEnabled: boolean) {
      this.#foldEnable = isEnabled
      if (this.foldableNode) this.foldableNode.disabled = !isEnabled
    }

    override startup(): void {
      super.startup()
      const height = `${(this.titleHeight ??= 20)}px`
      Object.assign(this.titleNode.style, { width: this.width ?? '100%', height })
      this.containerNode.style.top = height
      if (this.label) this.setTitleLabel(this.label)
      this.foldEnable = true
      this.listen(this.titleNode, 'click', () => this.onFoldableNodeClick())
    }

    setTitleLabel(text: string): void {
      this.label = text
      this.showLabel(text)
      this.titleLabelNode.title = text
      this.domNode.ariaLabel = this.titleLabelNode.textContent
    }

    protected showLabel(text: string): void {
      this.titleLabelNode.textContent = stripHTML(text)
    }

    createFoldableBtn(): void {
      this.foldableNode = this.addTitleButton('foldable-btn', () => this.onFoldableNodeClick())
      this.showFolded()
    }

    /** Adds a button to the title. The first one is closest to the end of the line. */
    protected addTitleButton(className: string, action: () => void): HTMLButtonElement {
      const button = make('button', className, { type: 'button' })
      this.titleLabelNode.after(button)
      this.listen(button, 'click', (event) => {
        event.stopPropagation()
        action()
      })
      return button
    }

    onFoldableNodeClick(): void {
      if (!this.foldEnable) return
      this.folded = !this.folded
      this.onFoldStateChanged()
    }

    /** Owners replace this to adjust the layout around the control. */
    onFoldStateChanged(): void {}

    protected showFolded(): void {
      // The keyboard can't reach folded contents, either.
      this.containerNode.inert = this.folded
      const { foldableNode: button } = this
      if (!button) return
      button.classList.toggle('folded', this.folded)
      labelPanelButton(button, this.folded ? 'unfold' : 'fold')
    }
  }
}

export type Foldable = ReturnType<typeof foldable<Class<Control>>>

/** A title bar and, below it, an area that folds away. */
export default class FoldableSection extends foldable(Control) {
  constructor(options: { label?: string; width?: string; titleHeight?: number } = {}, node?: HTMLElement) {
    super({ template }, node)
    Object.assign(this, options)
  }
}
