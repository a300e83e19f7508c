import type FeatureTemplate from '../../layers/FeatureTemplate'
import type MapSymbol from '../../symbols/MapSymbol'
import { drawSymbol, type VectorShape } from '../../symbols/preview'
import { isLine, isText } from '../../symbols/shapes'
import toolShapes from '../../symbols/toolShapes'
import _EventedWidget from '../_EventedWidget'
import { isPaleSymbol } from '../legend/pale'

export interface TemplatePickerItemOptions {
  id?: string
  label: string
  symbol?: MapSymbol | null
  /** The symbol is an image from a legend. */
  legendOverride?: boolean
  /** Pixels. */
  surfaceWidth: number
  surfaceHeight: number
  template?: Pick<FeatureTemplate, 'drawingTool'> | null
}

const shapes: Record<string, VectorShape> = {
  ...toolShapes,
  corvaneFeatureEditToolLeftArrow: {
    type: 'path',
    path: 'M -15,1 L -8,8 L -8,5 L 10,5 L 10,-2 L -8,-2 L -8,-5 L -15,1 E',
  },
  corvaneFeatureEditToolRightArrow: toolShapes.corvaneFeatureEditToolArrow!,
  corvaneFeatureEditToolUpArrow: {
    type: 'path',
    path: 'M 1,-10 L 8,-3 L 5,-3 L 5,15 L -2,15 L -2,-3 L -5,-3 L 1,-10 E',
  },
  corvaneFeatureEditToolDownArrow: {
    type: 'path',
    path: 'M 1,15 L 8,8 L 5,8 L 5,-10 L -2,-10 L -2,8 L -5,8 L 1,15 E',
  },
  corvaneFeatureEditToolFreehand: {
    type: 'path',
    path: 'M 10,-13 c 3,0 5,6 4,11 c -1,5 0,9 -4,13 c -4,4 -12,6 -18,4 c -6,-2 -8,-8 -7,-13 c 1,-5 6,-5 9,-8 c 3,-3 10,-7 16,-7 E',
  },
}
const freehandLine: VectorShape = {
  type: 'path',
  path:
    'm -11,-7 c -1.5,-3.75 7.25,-9.25 12.5,-7 c 5.25,2.25 6.75,9.75 3.75,12.75 c -3,3 -3.25,2.5 -9.75,5.25 ' +
    'c -6.5,2.75 -7.25,14.25 2,15.25 c 9.25,1 11.75,-4 13.25,-6.75 c 1.5,-2.75 3.5,-11.75 12,-6.5',
}

const template = `
<div class="item">
  <div class="itemSymbol" data-attach-point="symbol"></div>
  <div class="itemLabel" data-attach-point="label" dir="auto"></div>
</div>`

/** The symbol of a template, in the shape that its tool draws, above its name. */
export default class TemplatePickerItem extends _EventedWidget {
  override readonly declaredClass = 'corvane.controls.editing.TemplatePickerItem'
  readonly label: string
  readonly symbol: MapSymbol | null
  _surface: SVGSVGElement | null = null

  constructor(
    private options: TemplatePickerItemOptions,
    node?: HTMLElement | null,
  ) {
    super({ template }, node)
    this.label = options.label
    this.symbol = options.symbol ?? null
    if (options.id) this.domNode.id = options.id
    this.attached('label').textContent = options.label
  }

  override startup(): void {
    if (this.started) return
    super.startup()
    this._surface = this.#draw()
    if (this._surface) this.attached('symbol').append(this._surface)
  }

  #draw(): SVGSVGElement | null {
    const { symbol, options } = this
    // The label already shows the text of a text symbol.
    if (!symbol || isText(symbol)) return null
    const { surfaceWidth: width, surfaceHeight: height } = options
    try {
      const surface = drawSymbol(symbol, { width, height, shape: this.#shapeOf(symbol) })
      surface.classList.toggle('pale', isPaleSymbol(symbol))
      return surface
    } catch (error) {
      console.error(`The symbol of "${this.label}" can't be drawn.`, error)
      return null
    }
  }

  #shapeOf(symbol: MapSymbol): VectorShape | null {
    const { legendOverride, template } = this.options
    if (legendOverride || !template) return null
    const { drawingTool } = template
    if (drawingTool === 'corvaneFeatureEditToolFreehand' && isLine(symbol)) return freehandLine
    return shapes[drawingTool] ?? null
  }
}
