import type { Position } from 'kesto/AppConfig'
import BaseWidgetSetting from 'kesto/BaseWidgetSetting'
import CheckBox from 'kesto/controls/CheckBox'
import RadioBtn from 'kesto/controls/RadioBtn'
import cornerOf from '../corner'
import type { Config } from '../Widget'

const corners = {
  'top-left': 'topLeft',
  'top-right': 'topRight',
  'bottom-left': 'bottomLeft',
  'bottom-right': 'bottomRight',
} as const

export default class Setting extends BaseWidgetSetting {
  static override baseClass = 'kesto-widget-overviewmap-setting'

  declare config: Config
  declare position?: Position
  _selectedAttachTo = ''
  expandBox = this.own(new CheckBox({ label: String(this.nls['expandText']) }, this.attached('expandBox')))
  private buttons = new Map(
    Object.entries(corners).map(([corner, key]) => [corner, this.choice(corner, key)]),
  )

  override startup(): void {
    super.startup()
    this.setConfig(this.config)
  }

  override setConfig(config: Config): void {
    this.config = config
    const { visible, attachTo } = (config.overviewMap ??= {})
    this.expandBox.setValue(visible === true)
    const usual = isRTL ? 'top-left' : 'top-right'
    this._selectItem(attachTo || (this.position ? (cornerOf(this.position) ?? '') : usual))
  }

  override getConfig(): Config {
    this.config.overviewMap = {
      maximizeButton: true,
      ...this.config.overviewMap,
      visible: this.expandBox.getValue(),
      attachTo: this._selectedAttachTo,
    }
    return this.config
  }

  _selectItem(corner: string): void {
    this._selectedAttachTo = corner
    for (const [name, button] of this.buttons) {
      if (name === corner) button.check()
      else if (!corner) button.uncheck(false)
    }
  }

  private choice(corner: string, key: (typeof corners)[keyof typeof corners]): RadioBtn {
    const node = this.attached(`${key}Node`)
    const button = this.own(new RadioBtn({ group: `${this.id}_overview`, label: String(this.nls[key]) }))
    button.placeAt(node.querySelector('span')!, 'before')
    this.listen(node, 'click', () => this._selectItem(corner))
    return button
  }
}
