import CollisionIndex, { type Box } from '../../../rules/labels/CollisionIndex'
import type { TakeRoom } from '../../../rules/labels/placeNames'
import placesFor, {
  boxOf,
  type Ground,
  markerBox,
  type Placed,
  type Spot,
} from '../../../rules/labels/placesFor'
import type Symbols from './symbols'
import type { LabelClass, TextSymbol } from './types'

interface Entry extends Spot {
  text: string
  symbol: TextSymbol
}

/** The default symbol, which is readable on any background. */
const plain: TextSymbol = { type: 'corvaneTS', haloColor: [255, 255, 255, 230], haloSize: 1.5 }

/** Places the labels of all layers so that none overlap. The first ones keep their place. */
export default class Labels {
  #entries: Entry[] = []
  #measured: LabelClass | undefined
  #height = 0
  readonly taken = new CollisionIndex()

  constructor(
    private symbols: Symbols,
    private measure: (text: string) => number,
    private ground: Ground,
  ) {}

  /** The area that a feature's marker covers. Only the feature's own label can use it. */
  markerOf(placed: Placed): Box | undefined {
    const box = markerBox(placed, this.ground)
    // Far outside the image, nothing has to be kept free, and the index of taken cells would grow without end.
    if (!box || box[2] < 0 || box[3] < 0 || box[0] > this.ground.width || box[1] > this.ground.height) return
    return box
  }

  add(label: LabelClass, text: string, placed: Placed, takeRoom: TakeRoom) {
    if (!text) return
    const symbol: TextSymbol = label.symbol ?? plain
    // Setting the font takes longer than everything else, so do it only when the label class changes.
    if (label !== this.#measured) this.#height = this.symbols.setFont(symbol) * 1.2
    this.#measured = label
    const lines = text.split(/[\n\u2028]/)
    const size = { width: Math.max(...lines.map(this.measure)), height: this.#height * lines.length }
    const spots = placesFor(placed, size, label.labelPlacement, this.ground)
    const spot = takeRoom(spots, (spot) => {
      const box = boxOf(spot, { ...size, width: size.width + 4 })
      const isOutside = box[0] < 0 || box[1] < 0 || box[2] > this.ground.width || box[3] > this.ground.height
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
      this.symbols.text({ ...symbol, horizontalAlignment: 'center', verticalAlignment: 'middle' }, text)
      context.restore()
    }
  }
}
