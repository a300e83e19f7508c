import localeOptions from 'toolkit/localeOptions'
import { layersOf, partsOf } from '../controls/legend/layers'
import { derive } from '../deferredUtils'
import type CorvaneMap from '../map'
import jsapi from '../nls/jsapi'
import type { CancellablePromise } from '../request'
import type DataFile from './DataFile'
import Geoprocessor from './Geoprocessor'
import GPMessage from './GPMessage'
import JobInfo from './JobInfo'
import type PrintParameters from './PrintParameters'
import PrintTemplate, { type LayoutOptions } from './PrintTemplate'
import type { LegendEntry, PrintDefinition, PrintedLayer } from './printing/definition'
import printedLayers, { legendEntry, onPaper, shownLayers, unreadLayers } from './printing/printedLayers'
import Task, { type Callback, type Errback } from './Task'

export type { LegendEntry, PrintDefinition, PrintedLayer }

/** Milliseconds after which a job that hasn't ended counts as failed. */
const patience = 600_000

/** Prints the map as it looks on the screen, with a print service. */
export default class PrintTask extends Task {
  override readonly declaredClass = 'corvane.tasks.PrintTask'
  /** Whether the service prints asynchronously, in jobs. */
  readonly async: boolean
  readonly printGp: Geoprocessor
  /** Whether the legend lists the layers that the map shows, and not those that the caller has selected. */
  legendAll = false
  /** The layers in the legend, the topmost first. If null, the caller's selection is used. */
  allLayerslegend: LegendEntry[] | null = null

  /** Functions that change a print before it is sent: first its layers, then the whole definition. */
  readonly afterLayers: ((layers: PrintedLayer[]) => PrintedLayer[])[] = []
  readonly afterDefinition: ((definition: PrintDefinition) => PrintDefinition)[] = []

  /** Names of layers that couldn't be sent with the latest print. */
  #missing: string[] = []

  constructor(url: string, { async = false }: { async?: boolean } = {}) {
    super(url)
    this.async = async === true
    this.printGp = new Geoprocessor(url)
    this._eventMap = { complete: ['result'] }
    this.registerConnectEvents()
  }

  /** Prints the map as it is at the moment of the call. The printed file is at the `url` of the result. */
  execute(
    parameters: PrintParameters,
    callback?: Callback<[DataFile]>,
    errback?: Errback,
  ): CancellablePromise<DataFile> {
    return this.tell(this.#print(parameters), (file) => [file], { hook: 'onComplete', callback, errback })
  }

  #print(parameters: PrintParameters): CancellablePromise<DataFile> {
    try {
      const content = this.#contentFor(parameters)
      return this.async ? this.#printByJob(content) : this.#printAtOnce(content)
    } catch (error) {
      // A map that can't be described is reported like any other failed print.
      return Object.assign(Promise.reject(error), { cancel: () => undefined })
    }
  }

  #printAtOnce(content: Record<string, unknown>): CancellablePromise<DataFile> {
    const asked = this.printGp.execute(content)
    return derive(
      asked,
      asked.then(([result]) => fileIn(result)),
    )
  }

  #printByJob(content: Record<string, unknown>): CancellablePromise<DataFile> {
    let running = ''
    const job = this.printGp.submitJob(content, null, ({ jobId }) => (running = jobId))
    const cancel = (reason?: Error) => {
      job.cancel(reason)
      // Otherwise, the service would continue a job that nobody is waiting for.
      if (running) this.printGp.cancelJob(running).catch(() => undefined)
    }
    const limit = setTimeout(() => cancel(new Error(jsapi.print.tooLong)), patience)
    const file = job
      .finally(() => {
        clearTimeout(limit)
        running = ''
      })
      .then(({ jobId, jobStatus, messages }) => {
        if (jobStatus === JobInfo.STATUS_SUCCEEDED) return this.printGp.getResultData(jobId, 'Output_File')
        const reason = messages.findLast(({ type }) => type === GPMessage.TYPE_ERROR)
        throw new Error(reason?.description || jsapi.print.failed)
      })
    return Object.assign(file.then(fileIn), { cancel })
  }

  #contentFor({
    map,
    template: given,
    outSpatialReference,
    extraParameters,
  }: PrintParameters): Record<string, unknown> {
    const template = given ?? new PrintTemplate()
    const { exportOptions, layoutOptions, showAttribution, format, layout } = template
    if (layoutOptions) this.legendAll = !layoutOptions.legendLayers
    const definition = through(this.afterDefinition, this._getPrintDefinition(map!, template))
    const { mapOptions } = definition
    if (outSpatialReference) mapOptions.spatialReference = outSpatialReference.toJson()
    if (showAttribution != null) mapOptions.showAttribution = showAttribution
    if (exportOptions) {
      const { width, height, dpi } = exportOptions
      definition.exportOptions = { outputSize: [width, height], dpi }
    }
    if (layoutOptions) definition.layoutOptions = this.#layoutOptions(layoutOptions)
    return {
      Web_Map_as_JSON: JSON.stringify(definition),
      Format: format,
      Layout_Template: layout,
      ...extraParameters,
    }
  }

  /** The map and its layers, without the template's page settings. */
  _getPrintDefinition(map: CorvaneMap, template: PrintTemplate): PrintDefinition {
    const operationalLayers = through(this.afterLayers, this._createOperationalLayers(map, template))
    // Next to an open panel, the paper is centered on the part of the map that the user sees. At the map's own scale,
    // the paper may show less than the screen, so it's centered on the place that the user is looking at.
    const { seenExtent, lookedAt } = map
    const middle = template.preserveScale ? lookedAt : null
    const extent = onPaper(map, middle ? seenExtent.centerAt(middle) : seenExtent)
    const { NLS_otherValues: otherValues, NLS_dotValue: dotValue, high, low } = jsapi.widgets.legend
    return {
      mapOptions: {
        showAttribution: map.showAttribution,
        extent: extent.toJson(),
        spatialReference: extent.spatialReference.toJson(),
        ...(template.preserveScale && { scale: template.outScale || map.getScale() }),
        ...(map.timeExtent && { time: map.timeExtent.toJson() }),
        reader: {
          ...localeOptions(),
          texts: { ...jsapi.print.sheet, otherValues, dotValue, high, low },
          missing: this.#missing,
        },
      },
      operationalLayers,
    }
  }

  /** The layers that the map shows, the bottom one first. Also lists them for the legend. */
  _createOperationalLayers(map: CorvaneMap, { outScale, showLabels }: PrintTemplate): PrintedLayer[] {
    const wish = {
      map,
      scale: outScale || map.getScale(),
      showLabels: showLabels !== false,
      printer: this.url,
      missing: (this.#missing = unreadLayers(map)),
    }
    const infos = layersOf(map).flatMap((layer) => partsOf({ layer }))
    const titles = new Map(infos.map(({ layer, title }) => [layer.id, title]))
    const printed = shownLayers(map)
      .flatMap((layer) => printedLayers(layer, wish))
      .map((part) => ({ ...part, ...(titles.get(part.id) && { title: titles.get(part.id) }) }))
    const listed = infos
      .map(({ layer }) => layer)
      .filter(({ id, _basemapGalleryLayerType }) => {
        const part = printed.find((part) => part.id === id)
        // Leave out layers that are sent only as an image, because the legend couldn't explain their colors.
        return part && (part.type !== 'image' || part.service) && !_basemapGalleryLayerType
      })
    // As on the screen, the topmost layer comes first, and WMS layers, which are only images there, come last.
    const pictures = listed.filter(({ kind }) => kind === 'wms')
    const others = listed.filter(({ kind }) => kind !== 'wms').reverse()
    this.allLayerslegend = this.legendAll ? [...others, ...pictures].map(legendEntry) : null
    return printed
  }

  #layoutOptions(options: LayoutOptions): PrintDefinition['layoutOptions'] {
    const { titleText, authorText, copyrightText, customTextElements, legendLayers, scalebarUnit } = options
    const chosen = (legendLayers ?? []).map(({ layerId: id, subLayerIds }) => ({
      id,
      ...(subLayerIds && { subLayerIds }),
    }))
    return {
      titleText,
      authorText,
      copyrightText,
      customTextElements,
      scaleBarOptions: scaleBars[scalebarUnit ?? ''] ?? {},
      legendOptions: { operationalLayers: this.allLayerslegend ?? chosen },
    }
  }
}

const far = {
  metricUnit: 'corvaneKilometers',
  metricLabel: 'km',
  nonMetricUnit: 'corvaneMiles',
  nonMetricLabel: 'mi',
}
const near = {
  metricUnit: 'corvaneMeters',
  metricLabel: 'm',
  nonMetricUnit: 'corvaneFeet',
  nonMetricLabel: 'ft',
}
const scaleBars: Record<string, typeof far | undefined> = {
  Miles: far,
  Kilometers: far,
  Meters: near,
  Feet: near,
}

function through<T>(steps: ((value: T) => T)[], value: T): T {
  return steps.reduce((result, step) => step(result), value)
}

function fileIn(result: { value: unknown } | null | undefined): DataFile {
  if (!result?.value) throw new Error(jsapi.print.noFile)
  return result.value as DataFile
}
