import localeOptions from 'toolkit/localeOptions'
import { expandParts, getLegendLayers } from '../controls/legend/layers'
import { forwardCancel } from '../deferredUtils'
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
import toPrintedLayers, {
  findMissingLayers,
  getVisibleLayers,
  moveToPrintedWorld,
  toLegendEntry,
} from './printing/toPrintedLayers'
import Task, { type Callback, type Errback } from './Task'

export type { LegendEntry, PrintDefinition, PrintedLayer }

/** Milliseconds after which a job that hasn't ended counts as failed. */
const jobTimeout = 600_000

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
  readonly layerTransforms: ((layers: PrintedLayer[]) => PrintedLayer[])[] = []
  readonly definitionTransforms: ((definition: PrintDefinition) => PrintDefinition)[] = []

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
    return this.reportResult(this.#print(parameters), (file) => [file], {
      hook: 'onComplete',
      callback,
      errback,
    })
  }

  #print(parameters: PrintParameters): CancellablePromise<DataFile> {
    try {
      const content = this.#createContent(parameters)
      return this.async ? this.#printAsJob(content) : this.#printDirectly(content)
    } catch (error) {
      // A map that can't be described is reported like any other failed print.
      return Object.assign(Promise.reject(error), { cancel: () => undefined })
    }
  }

  #printDirectly(content: Record<string, unknown>): CancellablePromise<DataFile> {
    const response = this.printGp.execute(content)
    return forwardCancel(
      response,
      response.then(([result]) => getFile(result)),
    )
  }

  #printAsJob(content: Record<string, unknown>): CancellablePromise<DataFile> {
    let runningJobId = ''
    const job = this.printGp.submitJob(content, null, ({ jobId }) => (runningJobId = jobId))
    const cancel = (reason?: Error) => {
      job.cancel(reason)
      // Otherwise, the service would continue a job that nobody is waiting for.
      if (runningJobId) this.printGp.cancelJob(runningJobId).catch(() => undefined)
    }
    const timer = setTimeout(() => cancel(new Error(jsapi.print.tooLong)), jobTimeout)
    const file = job
      .finally(() => {
        clearTimeout(timer)
        runningJobId = ''
      })
      .then(({ jobId, jobStatus, messages }) => {
        if (jobStatus === JobInfo.STATUS_SUCCEEDED) return this.printGp.getResultData(jobId, 'Output_File')
        const reason = messages.findLast(({ type }) => type === GPMessage.TYPE_ERROR)
        throw new Error(reason?.description || jsapi.print.failed)
      })
    return Object.assign(file.then(getFile), { cancel })
  }

  #createContent({
    map,
    template: requestedTemplate,
    outSpatialReference,
    extraParameters,
  }: PrintParameters): Record<string, unknown> {
    const template = requestedTemplate ?? new PrintTemplate()
    const { exportOptions, layoutOptions, showAttribution, format, layout } = template
    if (layoutOptions) this.legendAll = !layoutOptions.legendLayers
    const definition = applyAll(this.definitionTransforms, this._getPrintDefinition(map!, template))
    const { mapOptions } = definition
    if (outSpatialReference) mapOptions.spatialReference = outSpatialReference.toJson()
    if (showAttribution != null) mapOptions.showAttribution = showAttribution
    if (exportOptions) {
      const { width, height, dpi } = exportOptions
      definition.exportOptions = { outputSize: [width, height], dpi }
    }
    if (layoutOptions) definition.layoutOptions = this.#createLayoutOptions(layoutOptions)
    return {
      Web_Map_as_JSON: JSON.stringify(definition),
      Format: format,
      Layout_Template: layout,
      ...extraParameters,
    }
  }

  /** The map and its layers, without the template's page settings. */
  _getPrintDefinition(map: CorvaneMap, template: PrintTemplate): PrintDefinition {
    const operationalLayers = applyAll(this.layerTransforms, this._createOperationalLayers(map, template))
    // Next to an open panel, the paper is centered on the part of the map that the user sees. At the map's own scale,
    // the paper may show less than the screen, so it's centered on the point that the map was last centered on.
    const { visibleExtent, centeredPoint } = map
    const center = template.preserveScale ? centeredPoint : null
    const extent = moveToPrintedWorld(map, center ? visibleExtent.centerAt(center) : visibleExtent)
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
  _createOperationalLayers(
    map: CorvaneMap,
    { outScale, preserveScale, showLabels }: PrintTemplate,
  ): PrintedLayer[] {
    const options = {
      map,
      scale: outScale || map.getScale(),
      keepsScale: preserveScale && !outScale,
      showLabels: showLabels !== false,
      printerUrl: this.url,
      missing: (this.#missing = findMissingLayers(map)),
    }
    const infos = getLegendLayers(map).flatMap((layer) => expandParts({ layer }))
    const titles = new Map(infos.map(({ layer, title }) => [layer.id, title]))
    const printed = getVisibleLayers(map)
      .flatMap((layer) => toPrintedLayers(layer, options))
      .map((part) => ({ ...part, ...(titles.get(part.id) && { title: titles.get(part.id) }) }))
    const legendLayers = infos
      .map(({ layer }) => layer)
      .filter(({ id, _basemapGalleryLayerType }) => {
        const part = printed.find((part) => part.id === id)
        // Leave out layers that are sent only as an image, because the legend couldn't explain their colors.
        return part && (part.type !== 'image' || part.service) && !_basemapGalleryLayerType
      })
    // As on the screen, the topmost layer comes first, and WMS layers, which are only images there, come last.
    const wmsLayers = legendLayers.filter(({ kind }) => kind === 'wms')
    const others = legendLayers.filter(({ kind }) => kind !== 'wms').reverse()
    this.allLayerslegend = this.legendAll ? [...others, ...wmsLayers].map(toLegendEntry) : null
    return printed
  }

  #createLayoutOptions(options: LayoutOptions): PrintDefinition['layoutOptions'] {
    const { titleText, authorText, copyrightText, customTextElements, legendLayers, scalebarUnit } = options
    const selected = (legendLayers ?? []).map(({ layerId: id, subLayerIds }) => ({
      id,
      ...(subLayerIds && { subLayerIds }),
    }))
    return {
      titleText,
      authorText,
      copyrightText,
      customTextElements,
      scaleBarOptions: scaleBarOptions[scalebarUnit ?? ''] ?? {},
      legendOptions: { operationalLayers: this.allLayerslegend ?? selected },
    }
  }
}

const longUnits = {
  metricUnit: 'corvaneKilometers',
  metricLabel: 'km',
  nonMetricUnit: 'corvaneMiles',
  nonMetricLabel: 'mi',
}
const shortUnits = {
  metricUnit: 'corvaneMeters',
  metricLabel: 'm',
  nonMetricUnit: 'corvaneFeet',
  nonMetricLabel: 'ft',
}
const scaleBarOptions: Record<string, typeof longUnits | undefined> = {
  Miles: longUnits,
  Kilometers: longUnits,
  Meters: shortUnits,
  Feet: shortUnits,
}

function applyAll<T>(steps: ((value: T) => T)[], value: T): T {
  return steps.reduce((result, step) => step(result), value)
}

function getFile(result: { value: unknown } | null | undefined): DataFile {
  if (!result?.value) throw new Error(jsapi.print.noFile)
  return result.value as DataFile
}
