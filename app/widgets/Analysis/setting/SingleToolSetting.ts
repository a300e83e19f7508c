import type { LiveAppConfig } from 'kesto/AppConfig'
import CheckBox from 'kesto/controls/CheckBox'
import portalUrlUtils from 'kesto/portalUrlUtils'
import Control from 'toolkit/Control'
import ValidationTextBox from 'toolkit/ValidationTextBox'
import type { ToolEntry } from '../AnalysisConfig'
import type { ToolDefinition } from '../toolSettings'
import type texts from './nls/strings.json'

interface Options {
  toolLabel: string
  rowData: ToolDefinition
  nls: typeof texts
  appConfig: LiveAppConfig
}

const template = `
<div>
  <label class="name">\${nls.toolLabel} <span data-attach-point="labelEditor"></span></label>
  <div class="options" data-attach-point="optionsNode"></div>
</div>`

/** Edits a tool's name and options. */
export default class SingleToolSetting extends Control {
  labelEditor: ValidationTextBox
  /** The check boxes by their keys in `ToolEntry`, in the order in which they are saved. */
  #boxes: Record<
    'showHelp' | 'showCredits' | 'showChooseExtent' | 'showReadyToUseLayers' | 'allowToExport',
    CheckBox
  >
  #saveResultBox: CheckBox
  #toolLabel: string
  #isExtract: boolean

  constructor({ toolLabel, rowData, nls, appConfig }: Options) {
    super({ template, texts: { nls }, baseClass: 'kesto-widget-analysis-singleToolSetting' })
    this.#toolLabel = toolLabel
    this.#isExtract = rowData.title === 'extractData'
    this.labelEditor = this.own(
      new ValidationTextBox(
        { value: toolLabel, required: true, trim: true, invalidMessage: nls.labelRequired },
        this.attached('labelEditor'),
      ),
    )
    const isOnline = portalUrlUtils.isOnline(portalUrlUtils.getStandardPortalUrl(appConfig.portalUrl ?? ''))
    const createCheckBox = (label: string, checked = true, isAvailable = true) => {
      const checkBox = this.own(new CheckBox({ text: label, checked: checked && isAvailable })).placeAt(
        this.attached('optionsNode'),
      )
      checkBox.domNode.hidden = !isAvailable
      return checkBox
    }
    const showHelp = createCheckBox(nls.showHelpTip)
    const showChooseExtent = createCheckBox(nls.showCurrentMapExtent)
    const showCredits = createCheckBox(nls.showCredits, true, isOnline)
    this.#saveResultBox = createCheckBox(nls.saveAsFeatureService)
    this.#saveResultBox.domNode.hidden = this.#isExtract
    const showReadyToUseLayers = createCheckBox(nls.showReadyToUseLayers, true, isOnline)
    const allowToExport = createCheckBox(nls.allowToExport, false)
    this.#boxes = { showHelp, showCredits, showChooseExtent, showReadyToUseLayers, allowToExport }
  }

  setConfig(entry: ToolEntry): void {
    this.labelEditor.value = entry.toolLabel || this.#toolLabel
    for (const [key, box] of Object.entries(this.#boxes)) box.setValue(!!entry[key as keyof ToolEntry])
    if ('returnFeatureCollection' in entry) this.#saveResultBox.setValue(!entry.returnFeatureCollection)
  }

  /** The entry without `name`, which identifies the tool. */
  getConfig(): Omit<ToolEntry, 'name'> {
    const boxes = Object.entries(this.#boxes).map(([key, box]) => [key, box.getValue()])
    const toolLabel = this.labelEditor.isValid() ? this.labelEditor.value : this.#toolLabel
    return {
      ...Object.fromEntries(boxes),
      ...(!this.#isExtract && { returnFeatureCollection: !this.#saveResultBox.getValue() }),
      // Don't store the default name, so that users see it in their own language.
      ...(toolLabel !== this.#toolLabel && { toolLabel }),
    }
  }
}
