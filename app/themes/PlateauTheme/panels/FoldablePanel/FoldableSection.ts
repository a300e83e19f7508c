import Section, { type Foldable } from 'themes/shared/panels/foldable/FoldableSection'
import showMarkup from 'toolkit/showMarkup'

/** The theme's own look of a foldable control: a line under what is folded, and labels with markup. */
export function plateau<T extends Foldable>(Base: T) {
  return class extends Base {
    protected override showLabel(text: string): void {
      showMarkup(this.titleLabelNode, text)
    }

    protected override showFolded(): void {
      super.showFolded()
      this.titleNode.classList.toggle('corvaneCTBorderBottom', this.folded)
    }
  }
}

export default class FoldableSection extends plateau(Section) {}
