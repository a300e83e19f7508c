import analysis from '../../../nls/analysis'
import type AnalysisTool from '../AnalysisTool'
import Select from '../form/Select'
import type { TravelOption } from '../shared/travelModes'
import utils from '../utils'
import Field from './Field'

const texts = analysis.analysisTools.form
const straight = 'StraightLine'

/** How people travel: in one of the portal's ways, or straight ahead where that is an answer. */
export default class TravelField extends Field<string> {
  #select = this.own(new Select<TravelOption>())

  constructor(
    label: string,
    tool: AnalysisTool,
    private addStraightLine = false,
  ) {
    super(label)
    this.labelled(this.#select.domNode)
    this.inputs.append(this.#select.domNode)
    // Who may not travel the streets has nothing to choose.
    this.isShown = tool.enableTravelModes
    if (!this.isShown) return
    const selectWidget = this.#select
    void this.load(
      async () => {
        // Where a straight line will do, nobody has to wait for the others.
        if (!addStraightLine) await utils.getTravelModes({ widget: tool })
        await utils.populateTravelModes({
          selectWidget,
          widget: tool,
          addStraightLine,
          selectDefaultMode: !addStraightLine,
        })
      },
      () => this.changed(),
      this.inputs,
    )
  }

  /** What decides how far one may go, such as "DrivingTime". */
  get type(): string {
    return this.#select.option?.kind ?? (this.addStraightLine ? straight : 'DrivingTime')
  }

  get isTimed(): boolean {
    return this.#select.option ? this.#select.option.units === 'Time' : !this.addStraightLine
  }

  read(): string | undefined {
    const mode = this.#select.option?.travelMode
    return mode ? JSON.stringify(mode) : this.addStraightLine ? straight : undefined
  }

  protected override problem(): string {
    return this.read() ? '' : texts.modeMissing
  }
}
