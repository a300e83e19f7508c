import { numberFormat } from 'toolkit/formats'
import { forwardCancel } from '../deferredUtils'
import { unreadableMessage } from '../io/readResponse'
import type GraphicsLayer from '../layers/GraphicsLayer'
import type ClassBreaksRenderer from '../renderers/ClassBreaksRenderer'
import { fromJson } from '../renderers/jsonUtils'
import type { RendererJSON } from '../renderers/Renderer'
import type UniqueValueRenderer from '../renderers/UniqueValueRenderer'
import { type CancellablePromise, ServiceError } from '../request'
import type ClassBreaksDefinition from './ClassBreaksDefinition'
import type GenerateRendererParameters from './GenerateRendererParameters'
import QueryTask from './QueryTask'
import Query from './query'
import StatisticDefinition from './StatisticDefinition'
import Task, { type Callback, type Errback } from './Task'
import type UniqueValueDefinition from './UniqueValueDefinition'

type FeatureSource = Pick<GraphicsLayer, 'graphics'>
type GeneratedRenderer = UniqueValueRenderer | ClassBreaksRenderer

export interface GenerateRendererOptions {
  /** Data to use instead of the layer's own. */
  source?: { toJson(): object } | null
  gdbVersion?: string | null
  /** Makes the first and last class, or value, match the minimum and maximum of the whole field. */
  checkValueRange?: boolean
}

/** Generates a renderer from a layer's data: on its service, or in the page if the data isn't on a service. */
export default class GenerateRendererTask extends Task {
  override readonly declaredClass = 'corvane.tasks.GenerateRendererTask'
  source: GenerateRendererOptions['source']
  gdbVersion: string | null
  checkValueRange: boolean
  /** The layer, if its features are in the page. Once this is set, the task no longer uses the service. */
  #featureSource: FeatureSource | null

  constructor(target: string | GraphicsLayer, options: GenerateRendererOptions = {}) {
    const url = typeof target === 'string' ? target : target.url
    super(url ?? '')
    const isLocal = typeof target !== 'string' && (!url || target.declaredClass === 'corvane.layers.CSVLayer')
    this.#featureSource = isLocal ? target : null
    this._url = { path: `${this._url.path.replace(/\/+$/, '')}/generateRenderer`, query: null }
    this.source = options.source ?? null
    this.gdbVersion = options.gdbVersion ?? null
    this.checkValueRange = options.checkValueRange ?? false
    this._eventMap = { complete: ['renderer'] }
    this.registerConnectEvents()
  }

  execute(
    parameters: GenerateRendererParameters,
    callback?: Callback<[GeneratedRenderer]>,
    errback?: Errback,
  ): CancellablePromise<GeneratedRenderer> {
    if (parameters.features) this.#featureSource = { graphics: parameters.features }
    const response = this.#featureSource
      ? generateInPage(this.#featureSource, parameters)
      : this.#requestRenderer(parameters)
    return this.reportResult(response, (renderer) => this.#finish(renderer, parameters), {
      hook: 'onComplete',
      callback,
      errback,
    })
  }

  #requestRenderer(parameters: GenerateRendererParameters): CancellablePromise<GeneratedRenderer> {
    const { source, gdbVersion } = this
    const response = this.send<RendererJSON>('', {
      ...parameters.toJson(),
      ...(source && { layer: JSON.stringify({ source: source.toJson() }) }),
      gdbVersion,
    })
    const read = (json: RendererJSON) => {
      const renderer = fromJson(json)
      if (renderer?.type !== 'uniqueValue' && renderer?.type !== 'classBreaks')
        throw new ServiceError(unreadableMessage)
      return renderer
    }
    return forwardCancel(response, response.then(read))
  }

  async #finish(
    renderer: GeneratedRenderer,
    parameters: GenerateRendererParameters,
  ): Promise<[GeneratedRenderer]> {
    if (this.checkValueRange && !this.#featureSource) await this.#extendRange(renderer, parameters)
    if (renderer.type === 'classBreaks') {
      const { precision } = parameters
      const round = (value: number) => (precision ? Math.round(value / precision) * precision : value)
      for (const info of renderer.infos) {
        info.minValue = round(info.minValue)
        info.maxValue = info.classMaxValue = round(info.maxValue)
      }
    }
    writeLabels(renderer, parameters)
    return [renderer]
  }

  /** Applies the minimum and maximum of the whole field to the first and last class. */
  async #extendRange({ infos }: GeneratedRenderer, parameters: GenerateRendererParameters): Promise<void> {
    const { classificationField, uniqueValueFields = [] } = parameters.classificationDefinition as Partial<
      ClassBreaksDefinition & UniqueValueDefinition
    >
    // Combined values of several fields have no minimum and maximum.
    if (uniqueValueFields.length > 1) return
    const onStatisticField = classificationField ?? uniqueValueFields[0]!
    const outStatistics = (['min', 'max'] as const).map(
      (statisticType) => new StatisticDefinition({ statisticType, onStatisticField }),
    )
    const query = new Query({ outStatistics })
    const { features } = await new QueryTask(this.url).execute(query)
    for (const [name, value] of Object.entries(features[0]?.attributes ?? {})) {
      const isMin = /^min/i.test(name)
      const info = infos.at(isMin ? 0 : -1)
      if (value == null || !info) continue
      if (!('value' in info)) info[isMin ? 'minValue' : 'maxValue'] = Number(value)
      // Don't use a value that is already in the list: it would appear twice, and the replaced one would be lost.
      else if (!infos.some((other) => 'value' in other && String(other.value) === String(value)))
        info.value = value as string | number
    }
  }
}

/** The code that generates renderers is only loaded when it is needed. */
function generateInPage(
  { graphics }: FeatureSource,
  { classificationDefinition, where }: GenerateRendererParameters,
) {
  const pending = import('./generateRenderer').then(({ default: generate }) => {
    const renderer = generate(graphics, classificationDefinition!, where)
    if (!renderer) throw new Error('The features have no values to classify.')
    return renderer
  })
  return Object.assign(pending, { cancel: () => undefined })
}

function writeLabels(
  renderer: GeneratedRenderer,
  { formatLabel, prefix, unitLabel }: GenerateRendererParameters,
): void {
  const { format } = numberFormat({})
  for (const info of renderer.infos) {
    const values = 'value' in info ? [info.value] : [info.minValue, info.maxValue]
    if (formatLabel && values.every((value) => Number.isFinite(Number(value))))
      info.label = values.map((value) => format(Number(value))).join(' - ')
    info.label = [prefix, info.label, unitLabel].filter(Boolean).join(' ')
  }
}
