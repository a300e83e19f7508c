import SettingForm from 'kesto/SettingForm'
import type { Config } from '../Widget'
import type texts from './nls/strings.json'

export default class Setting extends SettingForm<Config, typeof texts> {
  static override baseClass = 'kesto-widget-swipe-setting'

  protected override needsMap = true
  private style = this.bound('style', this.createRadioGroup('style', ['vertical', 'horizontal', 'scope']), {
    show: (style) => style || 'vertical',
  })
  private layerField = this.layerChoice('swipeLayers')
  swipeLayers = this.layerField.selectNode

  override postCreate(): void {
    super.postCreate()
    const { layerField } = this
    this.bound('layerNames', {
      getValue: () => layerField.names,
      setValue: (names: Config['layerNames']) => {
        layerField.names = names
      },
    })
    this.bound('layer', layerField)
    this.style.on('change', ({ value }) => {
      const text = this.nls[value === 'scope' ? 'spyglassText' : 'layerText']
      this.attached('layerTextNode').textContent = this.swipeLayers.ariaLabel = text
    })
  }

  get _selectedStyle(): string {
    return this.style.value
  }

  _selectItem(style: string): void {
    this.style.value = style
  }
}
