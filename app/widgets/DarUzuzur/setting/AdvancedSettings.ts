import type { SettingOptions } from 'kesto/BaseWidgetSetting'
import SettingForm from 'kesto/SettingForm'
import NumberBox from 'toolkit/NumberBox'
import type DarUzuzurConfig from '../DarUzuzurConfig'
import type texts from './nls/strings.json'

/** Sets how files are read, and the name and values of the column that the lookup adds. */
export default class AdvancedSettings extends SettingForm<DarUzuzurConfig, typeof texts> {
  static override templateString = `
    <div class="kesto-setting-rows">
      <p>\${nls.advSettings.subTitle}</p>
      <label class="field"><span>\${nls.advSettings.latFieldsDesc}</span>
        <textarea class="kesto-input" rows="4" data-attach-point="latFields"></textarea></label>
      <label class="field"><span>\${nls.advSettings.longFieldsDesc}</span>
        <textarea class="kesto-input" rows="4" data-attach-point="longFields"></textarea></label>
      <div class="field"><span>\${nls.advSettings.intersectFieldDesc}</span><div data-attach-point="intersectField"></div></div>
      <div class="field"><span>\${nls.advSettings.intersectInDesc}</span><div data-attach-point="valueIn"></div></div>
      <div class="field"><span>\${nls.advSettings.intersectOutDesc}</span><div data-attach-point="valueOut"></div></div>
      <div class="field"><span>\${nls.advSettings.cacheNumberDesc}</span><div data-attach-point="cacheNumber"></div></div>
      <div class="field"><span>\${nls.advSettings.maxRowCount}</span><div data-attach-point="maxRowCount"></div></div>
    </div>`

  constructor(options: SettingOptions) {
    super(options)
    const { intersectFieldDesc, intersectInDesc, intersectOutDesc, ...labels } = this.nls.advSettings
    const required = { required: true, invalidMessage: this.nls.errorOnOk }
    const positiveInteger = { ...required, min: 1, step: 1 }
    for (const name of ['latFields', 'longFields'])
      this.bound(name, this.attached<HTMLTextAreaElement>(name), {
        show: (names: string[] = []) => names.join('\n'),
        store: (text: string) => text.split('\n').filter(Boolean),
      })
    this.bound(
      'intersectField',
      this.textBox('intersectField', '', { ...required, label: intersectFieldDesc }),
    )
    this.bound('valueIn', this.textBox('valueIn', '', { label: intersectInDesc }))
    this.bound('valueOut', this.textBox('valueOut', '', { label: intersectOutDesc }))
    const bindCount = (name: string, label: string) =>
      this.bound(name, this.own(new NumberBox({ ...positiveInteger, label }, this.attached(name))))
    bindCount('cacheNumber', labels.cacheNumberDesc)
    bindCount('maxRowCount', labels.maxRowCount)
  }
}
