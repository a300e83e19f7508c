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
  #force = this.attached<HTMLInputElement>('forceNode')
  #custom = this.attached('customNode')

  constructor({ map, nls }: Options) {
    super({ template, texts: { nls } })
    this.#map = map
    const box = (place: string, label: string, value?: number) => {
      const options = { label, value, min: 1, step: 1, required: !!value, invalidMessage: nls.numberNeeded }
      return this.own(new NumberBox(options, this.attached(place)))
    }
    this.forcedScale = box('forcedScale', nls.forceScale)
    this.width = box('width', nls.width, 670)
    this.height = box('height', nls.height, 500)
    this.dpi = box('dpi', nls.dpi, 96)
    this.listen(this.#form, 'submit', (event) => event.preventDefault())
    this.listen(this.#form, 'change', () => this.followChoice())
    // Typing a scale also selects the option to use it.
    this.listen(this.forcedScale.inputNode, 'input', () => this.force())
    this.listen(this.attached('currentButton'), 'click', () => this.getCurrentMapScale())
  }

  /** "true" preserves the map's scale, "false" preserves its extent, and "force" uses another scale. */
  get preserveScale(): string {
    return String(new FormData(this.#form).get('preserveScale'))
  }

  /** The layout's other texts. */
  get customTexts(): Record<string, string>[] {
    return [...this.#custom.querySelectorAll('input')].map(({ name, value }) => ({ [name]: value.trim() }))
  }

  /** The first field with an invalid value. */
  get wrong(): NumberBox | undefined {
    const { forcedScale, width, height, dpi } = this
    return [...(this.#force.checked ? [forcedScale] : []), width, height, dpi].find((box) => !box.isValid())
  }

  getCurrentMapScale(): void {
    this.forcedScale.setValue(Math.round(groundScaleOf(this.#map)))
    this.force()
  }

  /** Shows only the fields that a layout has room for. */
  offer({ hasAuthorText, hasCopyrightText, hasLegend, customTextElements = [] }: LayoutParts): void {
    this.attached('authorRow').hidden = !hasAuthorText
    this.attached('copyrightRow').hidden = !hasCopyrightText
    this.attached('legendRow').hidden = !hasLegend
    const texts = customTextElements.flatMap(Object.entries<string>)
    this.#custom.replaceChildren(...texts.map(([name, value]) => rowFor(name, value)))
    this.attached('metadataNode').hidden = !(hasAuthorText || hasCopyrightText || hasLegend || texts.length)
  }

  private force(): void {
    this.#force.checked = true
    this.followChoice()
  }

  private followChoice(): void {
    this.forcedScale.required = this.#force.checked
  }
}

/** The map's scale on the ground, at the center of the part that panels don't cover. Sheets are centered there, too. */
export function groundScaleOf({ seenExtent, seenBox }: CorvaneMap): number {
  return getGroundScale({ extent: seenExtent, width: seenBox.width })
}

function rowFor(name: string, value: string): HTMLElement {
  const row = make('label', 'field')
  row.append(
    make('span', '', { textContent: `${name}: ` }),
    make('input', 'kesto-input', { name, value, autocomplete: 'off' }),
  )
  return row
}
