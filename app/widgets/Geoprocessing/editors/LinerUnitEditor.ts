import jsapi from 'corvane/nls/jsapi'
import make from 'toolkit/make'
import NumberBox from 'toolkit/NumberBox'
import BaseEditor, { type EditorArguments } from '../BaseEditor'
import requireValid from './requireValid'

interface Distance {
  distance: number
  units: string
}

const units = {
  corvaneMeters: 'Meter',
  corvaneKilometers: 'Kilometers',
  corvaneFeet: 'Feet',
  corvaneMiles: 'Miles',
  corvaneNauticalMiles: 'NauticalMiles',
  corvaneYards: 'Yards',
} as const

/** Edits a distance and its unit. */
export default class LinerUnitEditor extends BaseEditor {
  override editorName = 'LinerUnitEditor'
  #box: NumberBox
  #unitSelect = make('select', 'kesto-input restrict-select-width')

  constructor(args: EditorArguments) {
    super(args, { baseClass: 'kesto-gp-editor-unit' })
    const invalidMessage = jsapi.widgets.attributeInspector.NLS_validationFlt
    this.#box = this.own(new NumberBox({ label: this.label, invalidMessage })).placeAt(this)
    for (const [value, textKey] of Object.entries(units))
      this.#unitSelect.add(new Option(this.nls[textKey], value))
    this.#unitSelect.ariaLabel = this.label
    this.domNode.append(this.#unitSelect)
    const value = this.param.defaultValue as Partial<Distance> | null | undefined
    if (value) this.show(value)
  }

  private show({ distance = 0, units: unit = 'corvaneMeters' }: Partial<Distance>): void {
    this.#box.setValue(distance)
    // If the tool uses another unit, add it to the list, or 12 inches would become 12 meters.
    if (!(unit in units)) this.#unitSelect.add(new Option(formatUnit(unit), unit))
    this.#unitSelect.value = unit
  }

  /** Returns undefined if there is no distance. */
  override getValue(): Distance | undefined {
    const distance = this.#box.getValue()
    return distance === undefined ? undefined : { distance, units: this.#unitSelect.value }
  }

  override reportValidity(): void {
    requireValid(this.#box)
  }
}

/** Turns "corvaneDecimalDegrees" into "Decimal Degrees". */
function formatUnit(unit: string): string {
  return unit.replace(/^corvane/, '').replace(/(?<=[a-z])(?=[A-Z])/g, ' ')
}
