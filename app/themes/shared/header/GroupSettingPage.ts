import BaseWidgetSetting, { type EditedConfig } from 'kesto/BaseWidgetSetting'
import SimpleTable, { type SimpleTableField } from 'kesto/controls/SimpleTable'
import './css/groupSetting.css'

export interface GroupSetting {
  /** Has to match the group's label. */
  label: string
  type: 'openAll' | 'dropDown'
}

interface Config extends Record<string, unknown> {
  groupSetting?: GroupSetting[]
}

/** Sets how the header opens each group: all widgets at once, or one from a menu. */
export default class GroupSettingPage extends BaseWidgetSetting<
  Record<'group' | 'openAll' | 'dropDown', string>
> {
  static override baseClass = 'kesto-widget-headercontroller-setting'
  static override templateString = `
    <div>
      <div class="main-label">\${nls.groupSetLabel}</div>
      <div data-attach-point="tableInfo"></div>
      <p class="tip-message" data-attach-point="noGroupTip">\${nls.noGroup}</p>
    </div>`

  declare config: Config
  openAll = 'openAll' as const
  dropDown = 'dropDown' as const
  tableInfo = this.attached('tableInfo')
  noGroupTip = this.attached('noGroupTip')
  private groupTable = this.own(new SimpleTable({ fields: this.getFields(), selectable: false }))

  override startup(): void {
    super.startup()
    this.groupTable.placeAt(this.tableInfo)
    this.groupTable.startup()
    this.setConfig(this.config)
  }

  private getFields(): SimpleTableField[] {
    const createRadioField = (name: 'openAll' | 'dropDown'): SimpleTableField => ({
      name,
      title: this.nls[name],
      type: 'radio',
      radio: 'row',
    })
    return [
      { name: 'group', title: this.nls.group, type: 'text', width: 120 },
      createRadioField(this.openAll),
      createRadioField(this.dropDown),
    ]
  }

  override setConfig(config: Config): void {
    this.config = config
    this.config.groupSetting ??= []
    this.groupTable.clear()
    const groups = this.appConfig.widgetPool?.groups ?? []
    this.noGroupTip.hidden = groups.length > 0
    this.tableInfo.hidden = !groups.length
    for (const { label = '' } of groups) {
      const openAll = this.isOpenAll(config, label)
      this.groupTable.addRow({ group: label, openAll, dropDown: !openAll })
    }
  }

  isOpenAll({ groupSetting }: Config, label: string): boolean {
    const setting = groupSetting?.find((entry) => entry.label === label)
    return !setting || setting.type === this.openAll
  }

  override getConfig(): EditedConfig {
    this.config.groupSetting = this.groupTable.getData().map(({ group, openAll }) => ({
      label: String(group),
      type: openAll ? this.openAll : this.dropDown,
    }))
    return this.config
  }
}
