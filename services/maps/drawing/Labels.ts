import CollisionIndex, { type Box } from '../../../rules/labels/CollisionIndex'
import findLabelSpots, {
  boxOf,
  markerBox,
  type ProjectedFeature,
  type Spot,
  type Surface,
} from '../../../rules/labels/findLabelSpots'
import type { ReserveSpace } from '../../../rules/labels/placeLabels'
import type Symbols from './symbols'
import type { LabelClass, TextSymbol } from './types'

interface Entry extends Spot {
  text: string
  symbol: TextSymbol
}

/** The default symbol, which is readable on any background. */
const defaultSymbol: TextSymbol = { type: 'corvaneTS', haloColor: [255, 255, 255, 230], haloSize: 1.5 }

/** Places the labels of all layers so that none overlap. The first ones keep their positions. */
export default class Labels {
  #entries: Entry[] = []
  #currentClass: LabelClass | undefined
  #lineHeight = 0
  readonly occupied = new CollisionIndex()

  constructor(
    private symbols: Symbols,
    private measure: (text: string) => number,
    private surface: Surface,
  ) {}

  /** The area that a feature's marker covers. Only the feature's own label can use it. */
  markerOf(feature: ProjectedFeature): Box | undefined {
    const box = markerBox(feature, this.surface)
    // Far outside the image, no space has to be reserved, and the index would keep growing.
    if (!box || box[2] < 0 || box[3] < 0 || box[0] > this.surface.width || box[1] > this.surface.height)
      return
    return box
  }

  add(label: LabelClass, text: string, feature: ProjectedFeature, reserveSpace: ReserveSpace) {
    if (!text) return
    const symbol: TextSymbol = label.symbol ?? defaultSymbol
    // Setting the font takes longer than everything else, so do it only when the label class changes.
    if (label !== this.#currentClass) this.#lineHeight = this.symbols.setFont(symbol) * 1.2
    this.#currentClass = label
    const lines = text.split(/[\n\u2028]/)
    const size = { width: Math.max(...lines.map(this.measure)), height: this.#lineHeight * lines.length }
    const spots = findLabelSpots(feature, size, label.labelPlacement, this.surface)
    const spot = reserveSpace(spots, (spot) => {
      const box = boxOf(spot, { ...size, width: size.width + 4 })
      const isOutside =
        box[0] < 0 || box[1] < 0 || box[2] > this.surface.width || box[3] > this.surface.height
      return isOutside ? undefined : box
    })
    if (spot) this.#entries.push({ text, symbol, ...spot })
  }

  draw(context: {
    save(): void
    restore(): void
    translate(x: number, y: number): void
    rotate(angle: number): void
  }) {
    for (const { text, symbol, x, y, angle } of this.#entries) {
      context.save()
      context.translate(x, y)
      context.rotate(angle)
      this.symbols.drawText({ ...symbol, horizontalAlignment: 'center', verticalAlignment: 'middle' }, text)
      context.restore()
    }
  }
}
