import Section, { type Foldable } from 'themes/shared/panels/foldable/FoldableSection'
import showMarkup from 'toolkit/showMarkup'

/** Gives a foldable control this theme's look: a line under the title while it is folded, and labels with markup. */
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
