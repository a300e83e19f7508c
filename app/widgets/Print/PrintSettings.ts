import { getGroundScale } from 'corvane/geometry/scaleUtils'
import type CorvaneMap from 'corvane/map'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import NumberBox from 'toolkit/NumberBox'
import type texts from './nls/strings.json'
import template from './PrintSettings.html?raw'

/** What a layout has room for. */
export interface LayoutParts {
  hasTitleText?: boolean
  hasAuthorText?: boolean
  hasCopyrightText?: boolean
  hasLegend?: boolean
  /** The layout's other texts, by name, with their defaults. */
  customTextElements?: Record<string, string>[]
}

interface Options {
  map: CorvaneMap
  nls: typeof texts
}

/** Settings that most prints leave unchanged: the scale, the size, and the smaller texts of a sheet. */
export default class PrintSettings extends Control {
  author = this.attached<HTMLInputElement>('author')
  copyright = this.attached<HTMLInputElement>('copyright')
  legend = this.attached<HTMLInputElement>('legend')
  /** The scale on the ground, as people read it on the sheet. */
  forcedScale: NumberBox
  width: NumberBox
  height: NumberBox
  dpi: NumberBox
  #map: CorvaneMap
  #form = this.domNode as HTMLFormElement
  #forceOption = this.attached<HTMLInputElement>('forceNode')
  #customTextsNode = this.attached('customNode')

  constructor({ map, nls }: Options) {
    super({ template, texts: { nls } })
    this.#map = map
    const createBox = (attachPoint: string, label: string, value?: number) => {
      const options = { label, value, min: 1, step: 1, required: !!value, invalidMessage: nls.numberNeeded }
      return this.own(new NumberBox(options, this.attached(attachPoint)))
    }
    this.forcedScale = createBox('forcedScale', nls.forceScale)
    this.width = createBox('width', nls.width, 670)
    this.height = createBox('height', nls.height, 500)
    this.dpi = createBox('dpi', nls.dpi, 96)
    this.listen(this.#form, 'submit', (event) => event.preventDefault())
    this.listen(this.#form, 'change', () => this.updateRequired())
    // Typing a scale also selects the option to use it.
    this.listen(this.forcedScale.inputNode, 'input', () => this.selectForcedScale())
    this.listen(this.attached('currentButton'), 'click', () => this.getCurrentMapScale())
  }

  /** "true" preserves the map's scale, "false" preserves its extent, and "force" uses another scale. */
  get preserveScale(): string {
    return String(new FormData(this.#form).get('preserveScale'))
  }

  /** The layout's other texts. */
  get customTexts(): Record<string, string>[] {
    return [...this.#customTextsNode.querySelectorAll('input')].map(({ name, value }) => ({
      [name]: value.trim(),
    }))
  }

  /** The first field with an invalid value. */
  get invalidField(): NumberBox | undefined {
    const { forcedScale, width, height, dpi } = this
    return [...(this.#forceOption.checked ? [forcedScale] : []), width, height, dpi].find(
      (box) => !box.isValid(),
    )
  }

  getCurrentMapScale(): void {
    this.forcedScale.setValue(Math.round(groundScaleOf(this.#map)))
    this.selectForcedScale()
  }

  /** Shows only the fields that a layout has room for. */
  showFields({ hasAuthorText, hasCopyrightText, hasLegend, customTextElements = [] }: LayoutParts): void {
    this.attached('authorRow').hidden = !hasAuthorText
    this.attached('copyrightRow').hidden = !hasCopyrightText
    this.attached('legendRow').hidden = !hasLegend
    const texts = customTextElements.flatMap(Object.entries<string>)
    this.#customTextsNode.replaceChildren(...texts.map(([name, value]) => createRow(name, value)))
    this.attached('metadataNode').hidden = !(hasAuthorText || hasCopyrightText || hasLegend || texts.length)
  }

  private selectForcedScale(): void {
    this.#forceOption.checked = true
    this.updateRequired()
  }

  private updateRequired(): void {
    this.forcedScale.required = this.#forceOption.checked
  }
}

/** The map's scale on the ground, at the center of the part that panels don't cover. Sheets are centered there, too. */
export function groundScaleOf({ visibleExtent, visibleBox }: CorvaneMap): number {
  return getGroundScale({ extent: visibleExtent, width: visibleBox.width })
}

function createRow(name: string, value: string): HTMLElement {
  const row = make('label', 'field')
  row.append(
    make('span', '', { textContent: `${name}: ` }),
    make('input', 'kesto-input', { name, value, autocomplete: 'off' }),
  )
  return row
}
