import Color from 'corvane/Color'
import { abortable } from 'corvane/deferredUtils'
import { type CodedDomain, dateText, nameOf } from 'corvane/layers/fieldText'
import QueryTask from 'corvane/tasks/QueryTask'
import Query from 'corvane/tasks/query'
import BaseWidgetSetting, { type SettingOptions } from 'kesto/BaseWidgetSetting'
import ColorPicker from 'kesto/controls/ColorPicker'
import { locale } from 'toolkit/i18n'
import { defaultColor } from '../defaults'
import { type ChartColor, colorTypes, type LayerDetails, noField } from '../RelatedTableChartsConfig'
import template from './ChartColorChoice.html?raw'
import ChartThemeSelector from './ChartThemeSelector'
import { createFieldList } from './fields'
import type texts from './nls/strings.json'
import ValueColors, { type ColoredValue } from './ValueColors'

interface Options extends SettingOptions {
  layerDetails: LayerDetails
}

/** Sets the colors of a chart: a single one, those of a theme, or one for each value of a field. */
export default class ChartColorChoice extends BaseWidgetSetting<(typeof texts)['ChartSetting']> {
  static override baseClass = 'corvaneCTColors'
  static override templateString = template

  declare layerDetails: LayerDetails
  invalidMessage = this.nls.errMsgFieldByValue
  colorType = this.createRadioGroup('colorType', {
    [colorTypes.singleColor]: 'singleColor',
    [colorTypes.byThemeColor]: 'colorByTheme',
    [colorTypes.byFieldValue]: 'colorByFieldValue',
  } as const)
  colorPicker = this.own(
    new ColorPicker({ color: defaultColor, label: this.nls.singleColor }, this.attached('color')),
  )
  chartThemeSelector = this.own(new ChartThemeSelector(this.nls.colorByTheme, this.attached('theme')))
  private fieldNode = this.attached<HTMLSelectElement>('field')
  private field = createFieldList(this.fieldNode, this.relatedFields, this.nls.defaultFieldSelectLabel)
  private valuesNode = this.attached('valuesNode')
  private valueColors = this.own(new ValueColors(this.nls)).placeAt(this.valuesNode)
  /** The stored colors. Those for a field's values are kept until the values have loaded. */
  private stored?: ChartColor
  private areValuesLoaded = false

  constructor(options: Options) {
    super(options)
    this.colorType.value = colorTypes.singleColor
    this.attached('colorByFieldValueNode').hidden = !this.layerDetails.polygonLayerInfo.supportsDistinct
    this.valuesNode.hidden = true
    // A click on the color swatch doesn't reach the option around it, so select the option here.
    this.listen(this.colorPicker.domNode, 'click', () => (this.colorType.value = colorTypes.singleColor))
    this.listen(this.fieldNode, 'change', () => {
      this.colorType.value = colorTypes.byFieldValue
      this.readValues()
    })
    this.colorType.on('change', () => this.showValues())
  }

  getValue(): ChartColor {
    const { stored, colorType } = this
    if (colorType.value === colorTypes.byThemeColor)
      return { colorType: colorTypes.byThemeColor, colorInfo: { ...this.chartThemeSelector.selectedTheme } }
    if (colorType.value !== colorTypes.byFieldValue)
      return { colorType: colorTypes.singleColor, colorInfo: this.colorPicker.getColor().toHex() }
    const layerField = this.field.getValue()
    const isStored =
      stored?.colorType === colorTypes.byFieldValue && stored.colorInfo.layerField === layerField
    if (!this.areValuesLoaded && isStored) return structuredClone(stored)
    const layerFieldValues = this.areValuesLoaded ? this.valueColors.values : {}
    return { colorType: colorTypes.byFieldValue, colorInfo: { layerField, layerFieldValues } }
  }

  setValue(color: ChartColor | undefined): void {
    this.stored = structuredClone(color)
    if (!color?.colorType) return
    this.colorType.value = color.colorType
    if (color.colorType === colorTypes.singleColor) this.colorPicker.setColor(new Color(color.colorInfo))
    else if (color.colorType === colorTypes.byThemeColor) this.chartThemeSelector.selectTheme(color.colorInfo)
    else {
      // Always show a configured option, even if the layer doesn't support it.
      this.attached('colorByFieldValueNode').hidden = false
      this.field.setValue(color.colorInfo.layerField)
      this.readValues()
    }
  }

  validate(): boolean {
    return this.colorType.value !== colorTypes.byFieldValue || this.field.getValue() !== noField
  }

  focus(): void {
    this.fieldNode.focus()
  }

  private get relatedFields() {
    return this.layerDetails.relatedLayerInfo.fields ?? []
  }

  private showValues(): void {
    const isByValue = this.colorType.value === colorTypes.byFieldValue
    this.valuesNode.hidden = !isByValue || this.field.getValue() === noField
  }

  private readValues(): void {
    const name = this.field.getValue()
    this.areValuesLoaded = false
    this.valueColors.show([])
    this.showValues()
    if (name === noField) this.stopLoading(this.valuesNode)
    else
      void this.load(
        (signal) => this.queryValues(name, signal),
        (values) => {
          this.areValuesLoaded = true
          this.valueColors.show(values)
        },
        this.valuesNode,
      )
  }

  private async queryValues(name: string, signal: AbortSignal): Promise<ColoredValue[]> {
    const { url = '' } = this.layerDetails.relatedLayerInfo
    const query = new Query({
      where: '1=1',
      returnDistinctValues: true,
      returnGeometry: false,
      outFields: [name],
    })
    const { errMsgFieldValuesNotFound } = this.nls
    const result = await abortable(new QueryTask(url).execute(query), signal).catch((cause) => {
      throw new Error(errMsgFieldValuesNotFound, { cause })
    })
    const values = result.features.map(({ attributes }) => attributes[name]).sort(compare)
    if (!values.length) throw new Error(errMsgFieldValuesNotFound)
    const field = this.relatedFields.find((entry) => entry.name === name)
    const colors = this.storedColors(name)
    return [...new Set(values)].map((value) => ({
      value: String(value),
      text: textOf(value, field?.type, field?.['domain'] as CodedDomain),
      color: colors[String(value)] ?? defaultColor,
    }))
  }

  private storedColors(name: string): Record<string, string> {
    const { stored } = this
    const isSame = stored?.colorType === colorTypes.byFieldValue && stored.colorInfo.layerField === name
    return (isSame && stored.colorInfo.layerFieldValues) || {}
  }
}

function textOf(value: unknown, type?: string, domain?: CodedDomain): string {
  if (value == null) return String(value)
  return nameOf(value, domain) ?? (type === 'corvaneFieldTypeDate' ? dateText(value) : String(value))
}

function compare(a: unknown, b: unknown): number {
  if (typeof a === 'number' && typeof b === 'number') return a - b
  return String(a ?? '').localeCompare(String(b ?? ''), locale.current, { numeric: true })
}
