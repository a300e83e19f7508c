import BaseWidgetSetting from 'kesto/BaseWidgetSetting'

interface Config extends Record<string, unknown> {
  configText?: string
}

export default class Setting extends BaseWidgetSetting {
  static override baseClass = 'kesto-widget-demo-setting'

  declare config: Config
  private textNode = this.attached<HTMLInputElement>('textNode')

  override postCreate(): void {
    super.postCreate()
    this.setConfig(this.config)
  }

  override setConfig({ configText = '' }: Config): void {
    this.textNode.value = configText
  }

  override getConfig(): Config {
    return { configText: this.textNode.value }
  }
}
