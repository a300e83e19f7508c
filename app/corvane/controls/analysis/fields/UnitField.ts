import analysis from '../../../nls/analysis'
import utils from '../utils'
import ChoiceField from './ChoiceField'
import type NumbersField from './NumbersField'
import type TravelField from './TravelField'

const { lengths, times } = analysis.analysisTools.form.units

/** The unit of the numbers in another field. It is shown beside them, and determines their maximum. */
export default class UnitField extends ChoiceField {
  constructor(
    private amounts: NumbersField,
    private travel?: TravelField,
  ) {
    super(analysis.analysisTools.form.unit, lengths)
    this.domNode.classList.add('unit')
    this.domNode.querySelector('select')!.ariaLabel = this.label
    if (travel) this.own(travel.on('change', () => this.#updateUnits()))
    this.#updateUnits()
  }

  /** Always places the unit beside its numbers. */
  override placeAt(): this {
    return super.placeAt(this.amounts.containerNode)
  }

  /** Offers units of time if the travel mode is measured in time, and units of length otherwise. */
  #updateUnits(): void {
    if (this.travel) this.setChoices(this.travel.isMeasuredInTime ? times : lengths)
    this.reportChange()
  }

  protected override reportChange(): void {
    const type = this.travel?.type ?? 'StraightLine'
    this.amounts.max =
      Number(utils.getMaxInputByMode({ type, units: this.value })) || Number.POSITIVE_INFINITY
    super.reportChange()
  }
}
