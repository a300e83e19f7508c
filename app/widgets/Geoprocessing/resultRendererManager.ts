import { dateText } from 'corvane/layers/fieldText'
import type Layer from 'corvane/layers/layer'
import type CorvaneMap from 'corvane/map'
import GPDate from 'corvane/tasks/Date'
import type FeatureSet from 'corvane/tasks/FeatureSet'
import type LinearUnit from 'corvane/tasks/LinearUnit'
import type ParameterValue from 'corvane/tasks/ParameterValue'
import { localizeNumber } from 'kesto/utils/texts'
import { escapeHTML } from 'toolkit/template'
import type BaseResultRenderer from './BaseResultRenderer'
import type { RendererArguments } from './BaseResultRenderer'
import type texts from './nls/strings.json'
import readableName from './readableName'
import renderers from './resultrenderers/simpleResultRenderers'
import toWebUrl from './toWebUrl'

/** A layer that shows a result drawn by the service. */
export interface ResultImageLayer extends Layer {
  _pfb_type?: string
}

type Options = { uid: string } & Pick<RendererArguments, 'config' | 'keepsView'>

let map: CorvaneMap
let nls: typeof texts

/** Creates the control that shows a result. */
const resultRendererManager = {
  /** Applies to renderers that are created from now on. */
  setMap(value: CorvaneMap): void {
    map = value
  },

  setNls(value: typeof texts): void {
    nls = value
  },

  /** Throws an error if the result can't be shown. Pass "error" instead of the parameter to show an error message. */
  createResultRenderer(
    param: RendererArguments['param'],
    value: ParameterValue | ResultImageLayer | null,
    { uid, ...options }: Options,
  ): BaseResultRenderer {
    const args = { ...options, param, widgetUID: uid, map, nls }
    if (isImageLayer(value)) return new renderers.AddResultImageLayer({ ...args, layer: value })
    if (param === 'error') return new renderers.ErrorResultRenderer({ ...args, message: nls.error })
    const { dataType } = param
    const result = value?.value
    if (dataType === 'GPFeatureRecordSetLayer')
      return new renderers.DrawResultFeatureSet({ ...args, value: result as FeatureSet })
    if (dataType === 'GPRecordSet')
      return new renderers.RecordSetTable({ ...args, value: result as FeatureSet })
    const message = formatValue(dataType, result)
    if (message !== undefined) return new renderers.SimpleResultRenderer({ ...args, message })
    const unsupportedText = `type ${escapeHTML(dataType)} is not supported for now.`
    return new renderers.UnsupportRenderer({ ...args, message: unsupportedText })
  },
}
export default resultRendererManager

function isImageLayer(value: ParameterValue | ResultImageLayer | null): value is ResultImageLayer {
  return (value as ResultImageLayer | null)?._pfb_type === 'OrluneDynamicMapServiceLayer'
}

/** Returns HTML for a value, or undefined if its type is unknown. */
function formatValue(dataType: string, value: unknown): string | undefined {
  if (dataType === 'GPMultiValue:GPFeatureRecordSetLayer') return undefined
  const [, elementType] = /^GPMultiValue:?(.*)$/.exec(dataType) ?? []
  if (elementType !== undefined)
    return [value ?? []]
      .flat()
      .map((item) => formatValue(elementType, item) ?? toText(item))
      .join(', ')
  const format = formatters[dataType]
  return format && (value == null ? '' : format(value))
}

const formatters: Record<string, (value: unknown) => string> = {
  GPLong: toText,
  GPDouble: toText,
  GPString: toText,
  GPBoolean: toText,
  GPLinearUnit: (value) => {
    const { distance, units } = value as LinearUnit
    return `${escapeHTML(localizeNumber(distance))}&nbsp;${readableName(units ?? '')}`
  },
  GPDate: (value) => escapeHTML(dateText(value instanceof GPDate ? value.date : value)),
  GPDataFile: createLink,
  GPRasterDataLayer: createLink,
}

function toText(value: unknown): string {
  return localizeNumber(typeof value === 'number' ? value : null) ?? String(value ?? '')
}

function createLink(value: unknown): string {
  const { url, href } = value as { url?: string; href?: string }
  const text = escapeHTML(url ?? href)
  const safeUrl = toWebUrl(url ?? href)
  return safeUrl ? `<a href="${escapeHTML(safeUrl)}" target="_blank">${text}</a>` : text
}
