import type MapSymbol from 'corvane/symbols/MapSymbol'
import PictureMarkerSymbol from 'corvane/symbols/PictureMarkerSymbol'
import BaseWidgetSetting, { type SettingOptions } from 'kesto/BaseWidgetSetting'
import ImageChooser from 'kesto/controls/ImageChooser'
import SymbolPicker from 'kesto/controls/SymbolPicker'
import make from 'toolkit/make'
import type { SymbolData } from '../InfoSummaryConfig'
import { symbolFrom } from '../js/symbolRecords'
import { drawIcon, getLayerSymbols, sizes, toPlainRecord } from './layerIcons'
import type { LayerOption } from './loadLayerOptions'
import template from './MySymbolPicker.html?raw'
import type texts from './nls/strings.json'

interface Options extends SettingOptions {
  layerInfo: LayerOption
  /** The settings to start with. */
  symbolInfo?: SymbolData
}

const kinds = {
  corvaneGeometryPoint: 'marker',
  corvaneGeometryMultipoint: 'marker',
  corvaneGeometryPolyline: 'line',
  corvaneGeometryPolygon: 'fill',
} as const

/** Sets how a layer is drawn while the panel is open, and its icon in the panel. Emits "ok" or "cancel". */
export default class MySymbolPicker extends BaseWidgetSetting<typeof texts> {
  static override templateString = template

  declare layerInfo: LayerOption
  declare symbolInfo?: SymbolData

  private symbolType = this.createRadioGroup('symbol', {
    LayerSymbol: 'rdoLayer',
    CorvaneSymbol: 'rdoCorvane',
    CustomSymbol: 'rdoCustom',
  })
  private clusterType = this.createRadioGroup('cluster', {
    CustomCluster: 'defineClusterSymbol',
    ThemeCluster: 'defineThemeClusterSymbol',
  })
  private iconType = this.createRadioGroup('icon', { LayerIcon: 'rdoLayerIcon', CustomIcon: 'rdoCustomIcon' })
  private clustering = this.checkBox('chkClusterSym', 'chkCluster', { onChange: () => this.updateOptions() })
  private symbolPicker = this.own(new SymbolPicker({}, this.attached('symbolPicker')))
  private clusterPicker = this.own(new SymbolPicker({}, this.attached('clusterPicker')))
  private customSymbol = this.createImageChooser('uploadCustomSymbol', 'customSymbolPlaceholder')
  private customIcon = this.createImageChooser('uploadCustomIcon', 'customIconPlaceholder')
  private layerSymbols: MapSymbol[]

  constructor(options: Options) {
    super(options)
    const { layer, supportsDynamic } = this.layerInfo
    this.layerSymbols = getLayerSymbols(this.layerInfo)
    const isPoint = layer.geometryType === 'corvaneGeometryPoint'
    this.attached('layerSym').append(...this.layerSymbols.map((symbol) => drawIcon(symbol, sizes.dialog)))
    this.attached('parent_div_rdoCorvaneSym').hidden = !supportsDynamic
    this.attached('parent_div_uploadCustomSymbol').hidden = !supportsDynamic || !isPoint
    this.attached('parent_div_clusterOptions').hidden = !isPoint
    this.show(this.symbolInfo ?? {})
    for (const radioGroup of [this.symbolType, this.clusterType, this.iconType])
      radioGroup.on('change', () => this.updateOptions())
    this.listen(this.attached('btnOk'), 'click', () => this.emit('ok', this.getSymbolData()))
    this.listen(this.attached('btnCancel'), 'click', () => this.emit('cancel', null))
  }

  /** Creates an image chooser that shows its image in `area`. */
  private createImageChooser(attachPoint: string, area: string): ImageChooser {
    const chooser = this.own(new ImageChooser({ label: this.nls.uploadImage }, this.attached(attachPoint)))
    this.attached(area).append(chooser.selfImg)
    chooser.on('image-change', () => this.updateOptions())
    return chooser
  }

  private show(data: SymbolData): void {
    const { symbolType = 'LayerSymbol', clusterType, iconType = 'LayerIcon', clusterSymbol, icon } = data
    const symbol = symbolFrom(data.symbol)
    const kind = kinds[this.layerInfo.layer.geometryType as keyof typeof kinds]
    if (symbolType === 'CorvaneSymbol' && symbol) this.symbolPicker.showBySymbol(symbol)
    else this.symbolPicker.showByType(kind)
    if (clusterSymbol && clusterSymbol !== 'custom')
      this.clusterPicker.showBySymbol(symbolFrom(clusterSymbol))
    else this.clusterPicker.showByType('fill')
    if (symbolType === 'CustomSymbol' && symbol instanceof PictureMarkerSymbol)
      this.customSymbol.setDefaultSelfSrc(symbol.url)
    if (typeof icon === 'string') this.customIcon.setDefaultSelfSrc(getImageSource(icon))
    this.symbolType.value = symbolType
    this.clusterType.value = clusterType ?? 'CustomCluster'
    this.iconType.value = iconType
    this.clustering.setValue(data.clusteringEnabled)
    this.updateOptions()
  }

  /** Shows only the settings that belong to the selected options. */
  private updateOptions(): void {
    const visibility = {
      layerSym: this.symbolType.value === 'LayerSymbol',
      corvaneSym: this.symbolType.value === 'CorvaneSymbol',
      customSym: this.symbolType.value === 'CustomSymbol',
      clusterChoices: this.clustering.getValue(),
      customCluster: this.clusterType.value === 'CustomCluster',
      customIcon: this.iconType.value === 'CustomIcon',
    }
    for (const [name, isShown] of Object.entries(visibility)) this.attached(name).hidden = !isShown
    for (const { selfImg, imageData } of [this.customSymbol, this.customIcon]) selfImg.hidden = !imageData
  }

  private get symbol(): MapSymbol | null {
    const { value } = this.symbolType
    if (value === 'CorvaneSymbol') return this.symbolPicker.getSymbol()
    if (value !== 'CustomSymbol') return this.layerSymbols[0] ?? null
    const { imageData } = this.customSymbol
    return imageData ? new PictureMarkerSymbol(imageData, 30, 30) : null
  }

  getSymbolData(): SymbolData {
    const { symbol, layerInfo } = this
    const symbolType = this.symbolType.value as SymbolData['symbolType']
    const iconType = this.iconType.value as SymbolData['iconType']
    const clusterType = this.clusterType.value as SymbolData['clusterType']
    const isPoint = layerInfo.layer.geometryType === 'corvaneGeometryPoint'
    const clusteringEnabled = isPoint && this.clustering.getValue()
    const clusterSymbol = clusterType === 'ThemeCluster' ? 'custom' : this.clusterPicker.getSymbol()?.toJson()
    const image = iconType === 'CustomIcon' ? this.customIcon.imageData : ''
    const customIconMarkup = image
      ? make('img', 'customPlaceholder', { src: image, alt: '' }).outerHTML
      : undefined
    const isDefault = symbolType === 'LayerSymbol' && iconType === 'LayerIcon' && !clusteringEnabled
    return {
      symbolType,
      symbol: symbol?.toJson(),
      ...(clusteringEnabled && { clusterSymbol }),
      clusteringEnabled,
      icon: iconType === 'CustomIcon' ? customIconMarkup : symbol && toPlainRecord(symbol),
      ...(clusteringEnabled && { clusterType }),
      iconType,
      renderer: layerInfo.layer.renderer,
      s: image || this.attached('layerSym').querySelector('.imageDataGFX')?.innerHTML || '',
      userDefinedSymbol: !isDefault,
      layerId: layerInfo.title,
    }
  }
}

/** The URL of the image in a piece of HTML. */
function getImageSource(markup: string): string {
  const image = new DOMParser().parseFromString(markup, 'text/html').querySelector('img')
  return image?.getAttribute('src') ?? ''
}
