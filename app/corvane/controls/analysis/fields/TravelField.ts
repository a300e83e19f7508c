import analysis from '../../../nls/analysis'
import type AnalysisTool from '../AnalysisTool'
import Select from '../form/Select'
import type { TravelOption } from '../shared/travelModes'
import utils from '../utils'
import Field from './Field'

const texts = analysis.analysisTools.form
const straightLine = 'StraightLine'

/** Selects one of the portal's travel modes, or a straight line if that is allowed. */
export default class TravelField extends Field<string> {
  #select = this.own(new Select<TravelOption>())

  constructor(
    label: string,
    tool: AnalysisTool,
    private allowsStraightLine = false,
  ) {
    super(label)
    this.connectInput(this.#select.domNode)
    this.inputs.append(this.#select.domNode)
    // If the user may not use travel modes, there is nothing to select.
    this.isShown = tool.enableTravelModes
    if (!this.isShown) return
    const selectWidget = this.#select
    void this.load(
      async () => {
        // Report an error if the travel modes can't be loaded, unless a straight line is enough.
        if (!allowsStraightLine) await utils.getTravelModes({ widget: tool })
        await utils.populateTravelModes({
          selectWidget,
          widget: tool,
          addStraightLine: allowsStraightLine,
          selectDefaultMode: !allowsStraightLine,
        })
      },
      () => this.reportChange(),
      this.inputs,
    )
  }

  /** The kind of travel, such as "DrivingTime". It determines the largest distance or time. */
  get type(): string {
    return this.#select.option?.kind ?? (this.allowsStraightLine ? straightLine : 'DrivingTime')
  }

  get isMeasuredInTime(): boolean {
    return this.#select.option ? this.#select.option.units === 'Time' : !this.allowsStraightLine
  }

  read(): string | undefined {
    const mode = this.#select.option?.travelMode
    return mode ? JSON.stringify(mode) : this.allowsStraightLine ? straightLine : undefined
  }

  protected override getProblem(): string {
    return this.read() ? '' : texts.modeMissing
  }
}
