import readDescription from 'corvane/readDescription'
import UniqueValueRenderer from 'corvane/renderers/UniqueValueRenderer'
import { ServiceError } from 'corvane/request'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import type DashboardResult from 'corvane/tasks/vettra/DashboardResult'
import { appendPath } from 'corvane/urlUtils'

/** Colors by value, converted to text. */
export type ColorMap = Map<string, string>

export interface DrawingOptions {
  /** For points, lines, and areas, in this order. */
  renderers: UniqueValueRenderer[]
  colorMap: ColorMap
}

const severityColors = { 1: '#D80202', 2: '#DF370C', 3: '#E76D16', 4: '#E76D16', 5: '#FFEC5A' }
const phaseColors = { 2: '#C00000', 4: '#FFFF00', 6: '#92D050' }
const defaultColor = '#00C5FF'
const palette = [
  ...['#E8940C', '#98C000', '#0CBDE8', '#F2DA9A', '#E74327', '#DECF3F'],
  ...['#878786', '#452B7F', '#9A8B76', '#B2912F', '#9893da', '#139887'],
]

const symbolCreators: ((color: string) => MapSymbol)[] = [
  (color) => new SimpleMarkerSymbol('circle', 7, null, color),
  (color) => new SimpleLineSymbol('solid', color, 5),
  (color) => new SimpleFillSymbol('solid', new SimpleLineSymbol('solid', color, 1), color),
]

/** Assigns a color to each value, which the map and the charts use as long as the helper exists. */
export default class ReviewerMapHelper {
  /** By field name. */
  #colorMaps = new Map<string, ColorMap>()
  #fieldNames: string[] | null = null

  /** `serviceUrl` is the URL of the map service that shows the reports. */
  constructor(private serviceUrl: string) {}

  async getLayerDrawingOptions(result: DashboardResult): Promise<DrawingOptions> {
    const field = await this.#findField(result.fieldName)
    const colorMap = this.#assignColors(result)
    const renderers = symbolCreators.map((createSymbol) => {
      const renderer = new UniqueValueRenderer(createSymbol(defaultColor), field)
      for (const value of result.fieldValues) {
        const symbol = createSymbol(colorMap.get(String(value))!)
        renderer.addValue(String(value), symbol)
        if (value === '<Null>') renderer.defaultSymbol = symbol
      }
      return renderer
    })
    return { renderers, colorMap }
  }

  /** The name of a field in the layers, which may start with that of its table. */
  async #findField(name: string): Promise<string> {
    // Store the result, not the promise: another attempt must not wait for a response that never arrived.
    const names = (this.#fieldNames ??= await this.#readFieldNames())
    const qualifier = names.find((fieldName) => /severity/i.test(fieldName))!.replace(/severity.*/i, '')
    const fullName = (qualifier + name.replace(/featureobjectclass/i, 'origintable')).toLowerCase()
    return names.find((fieldName) => fieldName.toLowerCase() === fullName) ?? fullName
  }

  async #readFieldNames(): Promise<string[]> {
    const { fields } = await readDescription<{ fields?: { name: string }[] }>(appendPath(this.serviceUrl, 0))
    const names = (fields ?? []).map(({ name }) => name)
    if (names.some((name) => /severity/i.test(name))) return names
    throw new ServiceError('Unexpected response received from server', 500)
  }

  /** Values keep their colors, and new ones get the next free color. */
  #assignColors({ fieldName, fieldValues }: DashboardResult): ColorMap {
    const fixedColors = /severity/i.test(fieldName)
      ? severityColors
      : /lifecyclephase/i.test(fieldName)
        ? phaseColors
        : null
    const colors = this.#colorMaps.get(fieldName) ?? new Map(Object.entries(fixedColors ?? {}))
    this.#colorMaps.set(fieldName, colors)
    for (const value of fieldValues.map(String))
      if (!colors.has(value))
        colors.set(value, fixedColors ? defaultColor : (palette[colors.size] ?? randomColor()))
    return colors
  }
}

function randomColor(): string {
  return `#${Math.floor(Math.random() * 0xffffff)
    .toString(16)
    .padStart(6, '0')}`
}
