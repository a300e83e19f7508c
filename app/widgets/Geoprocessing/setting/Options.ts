import type CheckBox from 'kesto/controls/CheckBox'
import SettingForm from 'kesto/SettingForm'
import type GPWidgetConfig from '../GPWidgetConfig'
import utils from '../utils'
import type texts from './nls/strings.json'

/** Settings that apply to the whole task. */
export default class Options extends SettingForm<GPWidgetConfig, typeof texts> {
  static override baseClass = 'kesto-widget-setting-gp-options kesto-setting-rows'
  static override templateString = `
<div>
  <div class="field address"><span>\${nls.helpUrl}:</span><div data-attach-point="helpUrl"></div></div>
  <div data-attach-point="useResultMapServer"></div>
  <div data-attach-point="shareResults"></div>
  <div data-attach-point="showExport"></div>
  <div data-attach-point="dynamicSchema"></div>
</div>`

  helpUrl = this.bound('helpUrl', this.textBox('helpUrl', 'helpUrl'))
  useResultMapServer: CheckBox = this.bound(
    'useResultMapServer',
    this.checkBox('useResultMapServer', 'useResultMapService'),
    // If the service can no longer draw results, the stored value stays.
    { store: (isOn) => (this.useResultMapServer.status ? isOn : undefined) },
  )
  shareResults = this.bound('shareResults', this.checkBox('shareResults'))
  showExport = this.bound('showExportButton', this.checkBox('showExport', 'allowToExport'))
  dynamicSchema = this.bound('useDynamicSchema', this.checkBox('dynamicSchema', 'useDynamicSchema'))

  override setConfig(config: GPWidgetConfig): void {
    const { shareResults, useResultMapServer } = this
    shareResults.setStatus(true)
    useResultMapServer.setStatus(true)
    super.setConfig(config)
    setAvailable(shareResults, utils.allowShareResult(config))
    setAvailable(useResultMapServer, config.serverInfo?.hasResultMapServer === true)
  }

  acceptValue(): void {
    this.getConfig()
  }
}

/** Disables a checkbox that can't be used, and unchecks it. */
function setAvailable(box: CheckBox, isAvailable: boolean): void {
  if (!isAvailable) box.uncheck()
  box.setStatus(isAvailable)
}
