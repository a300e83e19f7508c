import BaseWidgetSetting from 'kesto/BaseWidgetSetting'

export default class Setting extends BaseWidgetSetting {
  static override baseClass = 'kesto-widget-demo-setting'

  private textNode = this.attached<HTMLInputElement>('textNode')

  override postCreate(): void {
    super.postCreate()
    this.setConfig(this.config)
  }

  override setConfig(config: Record<string, unknown>): void {
    this.textNode.value = String(config['configText'] ?? '')
  }

  override getConfig(): Record<string, unknown> {
    return { configText: this.textNode.value }
  }
}
