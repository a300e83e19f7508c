import type { Position } from 'kesto/AppConfig'
import SettingForm from 'kesto/SettingForm'
import cornerOf from '../corner'
import type { Config } from '../Widget'
import type texts from './nls/strings.json'

const corners = {
  'top-left': 'topLeft',
  'top-right': 'topRight',
  'bottom-left': 'bottomLeft',
  'bottom-right': 'bottomRight',
} as const

export default class Setting extends SettingForm<Config, typeof texts> {
  static override baseClass = 'kesto-widget-overviewmap-setting'

  declare position?: Position
  expandBox = this.bound('overviewMap.visible', this.checkBox('expandBox', 'expandText'))
  private corner = this.bound('overviewMap.attachTo', this.createRadioGroup('overview', corners), {
    show: (corner) => corner || this.defaultCorner,
  })
  /** This setting has no field on the page. It keeps the configured value, or is true. */
  protected maximizeButton = this.bound('overviewMap.maximizeButton', { value: true })

  get _selectedAttachTo(): string {
    return this.corner.value
  }

  _selectItem(corner: string): void {
    this.corner.value = corner
  }

  private get defaultCorner(): string {
    if (this.position) return cornerOf(this.position) ?? ''
    return isRTL ? 'top-left' : 'top-right'
  }
}
