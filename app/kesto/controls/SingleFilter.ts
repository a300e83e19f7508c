import { abortable, forwardCancel } from 'corvane/deferredUtils'
import type { LayerSource } from 'corvane/layers/DynamicLayerInfo'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import kindOf from 'corvane/layers/fieldKinds'
import type OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import { isHostedService } from 'corvane/layers/textLiteral'
import type UniqueValueRenderer from 'corvane/renderers/UniqueValueRenderer'
import GenerateRendererParameters from 'corvane/tasks/GenerateRendererParameters'
import GenerateRendererTask from 'corvane/tasks/GenerateRendererTask'
import UniqueValueDefinition from 'corvane/tasks/UniqueValueDefinition'
import { appendPath } from 'corvane/urlUtils'
import make from 'toolkit/make'
import topic from 'toolkit/topic'
import { buildClause } from '../filter/buildClause'
import describeComparison from '../filter/describeComparison'
import type { FilteredLayer } from '../filter/FilterFields'
import type { FilterPart } from '../filter/FilterObject'
import { type Operator, operatorsByKind } from '../filter/operators'
import _SingleFilter, { type FilterEntryOptions } from './_SingleFilter'
import './css/filter.css'

export interface SingleFilterOptions {
  /** A feature layer, or a map service whose sublayer is `layerInfo`. */
  mapLayer: FeatureLayer | OrluneDynamicMapServiceLayer
  layerInfo?: { id: number; source?: LayerSource } | null
  /** The fields of the sublayer. A feature layer has its own. */
  fields?: FilteredLayer['fields']
  /** The version of the service. */
  version?: number
  /** Whether to list date fields even for old services, which can't compare dates. */
  allowAllDateTypes?: boolean
  /** Whether a value can be left open, with a question to ask for it later. */
  isEnableInteractiveFilter?: boolean
  part?: FilterPart
}

/** Milliseconds to wait for a list of values. */
const timeout = 10_000

/** A condition on one attribute, for an analysis of the features that a layer of the map shows. */
export default class SingleFilter extends _SingleFilter {
  override declaredClass = 'kesto.controls.SingleFilter'
  /** The values that have been requested for each field. A key is the layer's ID, "_", and the field's name. */
  uniqueValuesResults: Record<string, unknown[]>
  #flags: Pick<SingleFilterOptions, 'allowAllDateTypes' | 'isEnableInteractiveFilter'>

  constructor(options: SingleFilterOptions, node?: HTMLElement | null) {
    const valueCache: Record<string, unknown[]> = {}
    super({ ...toEntryOptions(options, valueCache), part: options.part && normalizePart(options.part) }, node)
    const { allowAllDateTypes, isEnableInteractiveFilter } = options
    this.#flags = { allowAllDateTypes, isEnableInteractiveFilter }
    this.uniqueValuesResults = valueCache
  }

  /** Shows an expression, or starts again with another layer. */
  init(options: SingleFilterOptions | { part: FilterPart }): void {
    if (options.part) this._showPart(normalizePart(options.part))
    else if ('mapLayer' in options)
      this.setLayer(toEntryOptions({ ...this.#flags, ...options }, this.uniqueValuesResults))
  }

  /**
   * The where clause for the layer's service, or null if the condition isn't complete. With `firstPlaceholder`, the
   * values are replaced by placeholders that start at that number, such as "{0}".
   */
  builtSingleFilterString(
    part: FilterPart | null,
    firstPlaceholder?: number,
  ): { whereClause: string | null } {
    if (!part || !isComplete(part)) return { whereClause: null }
    return { whereClause: buildClause(normalizePart(part), !!this.options.isHosted, firstPlaceholder) }
  }

  /** The condition as a sentence, in markup. */
  buildFriendlyTextExpr(part: FilterPart): string {
    return make('span', '', { textContent: describeComparison(normalizePart(part), this.fields) }).innerHTML
  }

  /** Also requires a hint for a question, because users who run the analysis see only the question and the hint. */
  override toJson(): FilterPart | null {
    const part = super.toJson()
    return part && this.hintTB.reportValidity() ? part : null
  }

  override _updatePrompt(): void {
    super._updatePrompt()
    this.hintTB.required = this.promptTB.required
    this.hintTB.invalidMessage = kestoNls.filterBuilder.needText
  }

  override _resetByFieldAndOperation(part?: FilterPart): void {
    super._resetByFieldAndOperation(part)
    this.cbxCaseSensitive.domNode.hidden = true
    topic.publish('filter-expression-change', this)
  }
}

function toEntryOptions(
  options: SingleFilterOptions,
  valueCache: Record<string, unknown[]>,
): FilterEntryOptions {
  const { mapLayer, version, isEnableInteractiveFilter } = options
  const url = mapLayer.url ?? ''
  const isHosted = isHostedService(url)
  // A feature collection lists its values itself.
  const currentVersion = url ? (version ?? mapLayer.version ?? 0) : 11
  const supportsDates = options.allowAllDateTypes || isHosted || currentVersion >= 10.2
  const fields = (options.fields ?? (mapLayer as FeatureLayer).fields ?? [])
    .filter(({ type }) => supportsDates || kindOf(type) !== 'date')
    .sort((a, b) => ((a.alias || a.name) < (b.alias || b.name) ? -1 : 1))
  return {
    url,
    isHosted,
    layerInfo: { currentVersion, fields },
    enableAskForValues: isEnableInteractiveFilter,
    readValues: async (field, { signal }) => {
      const key = `${mapLayer.id}_${field}`
      const isNumber = fields.some(({ name, type }) => name === field && kindOf(type) === 'number')
      const signalWithTimeout = AbortSignal.any([signal, AbortSignal.timeout(timeout)])
      valueCache[key] ??= (await abortable(requestValues(options, field), signalWithTimeout)).sort(
        isNumber ? compareNumbers : compareTexts,
      )
      return valueCache[key]
    },
  }
}

/** Callers may specify an operator by its text. An analysis is always case-sensitive. */
function normalizePart(part: FilterPart): FilterPart {
  const operators: readonly Operator[] = operatorsByKind[part.fieldObj.shortType]
  const operator = operators.find((name) => kestoNls.filterBuilder[name] === part.operator) ?? part.operator
  return { ...part, operator, caseSensitive: true }
}

/** The values of a field among the features that the layer shows. */
function requestValues({ mapLayer, layerInfo }: SingleFilterOptions, attributeField: string) {
  const classificationDefinition = Object.assign(new UniqueValueDefinition(), { attributeField })
  const parameters = Object.assign(new GenerateRendererParameters(), { classificationDefinition })
  let task: GenerateRendererTask
  if ('layerInfos' in mapLayer) {
    const { source, id = 0 } = layerInfo ?? {}
    parameters.where = (mapLayer.layerDefinitions as Record<number, string> | null)?.[id] ?? null
    const toLayerUrl = (part: string | number) => appendPath(mapLayer.url, part)
    task = source
      ? new GenerateRendererTask(toLayerUrl('dynamicLayer'), { source })
      : new GenerateRendererTask(toLayerUrl(id))
  } else {
    parameters.where = mapLayer.getDefinitionExpression()
    task = new GenerateRendererTask(mapLayer)
  }
  const request = task.execute(parameters)
  return forwardCancel(
    request,
    request.then((renderer) =>
      (renderer as UniqueValueRenderer).infos.map(({ value }) => value).filter(hasContent),
    ),
  )
}

const compareNumbers = (a: unknown, b: unknown) => Number(a) - Number(b)
const compareTexts = (a: unknown, b: unknown) => (String(a) < String(b) ? -1 : 1)

/** Some services also list empty values. */
function hasContent(value: unknown): boolean {
  return value !== '<Null>' && String(value ?? '').trim() !== ''
}

function isComplete({ valueObj, interactiveObj }: FilterPart): boolean {
  const isExplained = !interactiveObj || (!!interactiveObj.prompt && !!interactiveObj.hint)
  return (valueObj.isValid ?? true) && isExplained
}
