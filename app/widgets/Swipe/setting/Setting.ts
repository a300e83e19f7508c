import BaseWidgetSetting from 'kesto/BaseWidgetSetting'
import LoadingShelter from 'kesto/controls/LoadingShelter'
import type RadioBtn from 'kesto/controls/RadioBtn'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import type { Config } from '../Widget'

export default class Setting extends BaseWidgetSetting {
  static override baseClass = 'kesto-widget-swipe-setting'

  declare config: Config
  swipeLayers = this.attached<HTMLSelectElement>('swipeLayers')
  _selectedStyle = ''
  private styles = {
    vertical: this.choice('vertical'),
    horizontal: this.choice('horizontal'),
    scope: this.choice('scope'),
  }

  override postCreate(): void {
    super.postCreate()
    void this.listLayers()
  }

  override startup(): void {
    super.startup()
    this.setConfig(this.config)
  }

  override setConfig(config: Config): void {
    this.config = config
    this._selectItem(config.style || 'vertical')
    this.choose(config.layer)
  }

  override getConfig(): Config {
    this.config.style = this._selectedStyle
    // Before the layers are there, and without them, what was configured stays.
    if (this.swipeLayers.options.length) this.config.layer = this.swipeLayers.value
    return this.config
  }

  _selectItem(style: string): void {
    this._selectedStyle = style
    const { nls, styles } = this
    this.attached('layerTextNode').textContent = String(
      style === 'scope' ? nls['spyglassText'] : nls['layerText'],
    )
    const button = styles[style as keyof typeof styles] ?? styles.vertical
    if (!button.checked) button.check()
  }

  private async listLayers(): Promise<void> {
    const shelter = this.own(new LoadingShelter())
    shelter.placeAt(this)
    shelter.startup()
    try {
      const options = await this._getLayersFromMap()
      if (this.destroyed) return
      this.swipeLayers.replaceChildren(...options)
      this.choose(this.config.layer)
    } catch (error) {
      console.error(error)
    } finally {
      shelter.hide()
    }
  }

  /** Hidden layers, too: they may show by the time that the widget opens. */
  async _getLayersFromMap(): Promise<HTMLOptionElement[]> {
    const layerInfos = await LayerInfos.getInstance(this.map, this.map.itemInfo)
    return layerInfos.getLayerInfoArray().map(({ title, id }) => new Option(title, id))
  }

  /** A layer that isn't there any more leaves the first one chosen. */
  private choose(layer: string | undefined): void {
    const { swipeLayers } = this
    if ([...swipeLayers.options].some(({ value }) => value === layer)) swipeLayers.value = layer!
  }

  private choice(style: 'vertical' | 'horizontal' | 'scope'): RadioBtn {
    return this.radioButton(`${style}Node`, style, 'style', () => this._selectItem(style))
  }
}
