import type { Position } from 'kesto/AppConfig'
import BaseWidgetSetting from 'kesto/BaseWidgetSetting'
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
  expandBox = this.checkBox('expandBox', 'expandText')
  private buttons = new Map(
    Object.entries(corners).map(([corner, key]) => [
      corner,
      this.radioButton(`${key}Node`, key, 'overview', () => this._selectItem(corner)),
    ]),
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
}
