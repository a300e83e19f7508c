import Multipoint from 'corvane/geometry/Multipoint'
import Point from 'corvane/geometry/Point'
import { load } from 'corvane/geometry/projection'
import Graphic from 'corvane/graphic'
import { substitute } from 'corvane/lang'
import readRows, { detectSeparator, UnclosedQuoteError } from 'corvane/layers/csv/readRows'
import readText from 'corvane/layers/csv/readText'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import nextTask from 'corvane/layers/features/nextTask'
import goTo from 'corvane/map/goTo'
import SpatialReference from 'corvane/SpatialReference'
import BaseWidget from 'kesto/BaseWidget'
import CSVUtils from 'kesto/CSVUtils'
import Message from 'kesto/controls/Message'
import findLayersOnMap from 'kesto/findLayersOnMap'
import { hidePopupOf } from 'kesto/utils/popups'
import { numberFormat } from 'toolkit/formats'
import formFor, { type PluralForms } from 'toolkit/formFor'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import { escapeHTML } from 'toolkit/template'
import CsvTable from './CsvTable'
import type DarUzuzurConfig from './DarUzuzurConfig'
import defaults from './defaults'
import LookupProgress from './LookupProgress'
import locate, { type Issue } from './locate'
import makeLayer, { addedFields, getOriginalAttributes, idField, spareField } from './makeLayer'
import { getLayerItems, layersOf, namesOf } from './mapLayers'
import type texts from './nls/strings.json'
import showState from './showState'

interface BadRecord {
  /** The row's number in the file. The heading is row 1. */
  row: number
  issue: Issue
  latitude: string
  longitude: string
}

/** Six spaces in a row are a separator, too. */
const separators = [',', '\t', ' '.repeat(6), ';', '|']

const webMercator = new SpatialReference(102100)

/** After this many rows, the page gets a chance to redraw and respond to the user. */
const rowsPerTask = 5000

/** Shows the rows of a file as points on the map, and adds the attributes of the areas that contain them. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'brightwell-widget-daruzuzur'
  static override defaults = defaults

  declare config: DarUzuzurConfig
  declare defaults: typeof defaults
  featureLayer: FeatureLayer | null = null
  errorList: BadRecord[] = []

  private table: CsvTable | null = null
  private lookups: LookupProgress[] = []
  /** Cancels the current work on the file. */
  private abortController = new AbortController()
  private dropListeners: Handle | null = null
  private selectButton = this.attached<HTMLButtonElement>('showFileDialogBtn')
  private clearButton = this.attached<HTMLButtonElement>('clearResultsBtn')
  private downloadButton = this.attached<HTMLButtonElement>('downloadResultsBtn')
  private fileInput = this.attached<HTMLInputElement>('csvFileInput')
  private form = this.attached<HTMLFormElement>('inputForm')
  private latitude = this.attached<HTMLSelectElement>('latitudeNode')
  private longitude = this.attached<HTMLSelectElement>('longitudeNode')

  override postCreate(): void {
    super.postCreate()
    const { nls, config, folderUrl, map } = this
    const sample = escapeHTML(`${folderUrl}data/sample.csv`)
    showMarkup(this.attached('widgetDescription'), substitute({ sample }, nls.description))
    const layers = getLayerItems(map).flatMap(layersOf)
    const found = findLayersOnMap(config.enrichLayers.map(namesOf), layers, namesOf, map)
    this.lookups = config.enrichLayers.map((layer, index) => {
      // Use the layer's current name and URL on the map.
      const { label, url } = found[index] ?? layer
      const lookup = this.own(new LookupProgress({ ...layer, label, url }, config, nls))
      lookup.placeAt(this.attached('widgetsResultsTableBody')).on('end', () => this._syncComplete())
      return lookup
    })
    this.listen(this.selectButton, 'click', () => this.showFileDialog())
    this.listen(this.fileInput, 'change', () => this.fileSelected())
    this.listen(this.form, 'change', () => this.replot())
    this.listen(this.form, 'submit', (event) => event.preventDefault())
    this.listen(this.clearButton, 'click', () => {
      this.clearCSVResults()
      this.selectButton.focus()
    })
    this.listen(this.downloadButton, 'click', () => this.downloadCSVResults())
    this.listen(this.attached('enrichErrors'), 'click', () => this.showErrorTable())
    this.own({ remove: () => this.cleanUp() })
    this._resetResults()
    this.clearButton.disabled = true
  }

  override onOpen(): void {
    this.dropListeners ??= this.listenForDrops()
  }

  /** The points stay on the map, and a lookup in progress continues. */
  override onClose(): void {
    this.dropListeners?.remove()
    this.dropListeners = null
  }

  private cleanUp(): void {
    this.onClose()
    this.abortController.abort()
    this.removeLayer()
  }

  // The file

  /** Accepts files anywhere on the page, because the browser would otherwise leave the page to open them. */
  private listenForDrops(): Handle {
    const onFiles = (handler: (event: DragEvent) => void) => (event: DragEvent) => {
      // Other tools' fields for files, such as for the attachments of a feature, accept them without help.
      const isForField = event.target instanceof HTMLInputElement && event.target.type === 'file'
      if (event.dataTransfer?.types.includes('Files') && !isForField) handler(event)
    }
    const allowDrop = onFiles((event) => event.preventDefault())
    const handleDrop = onFiles((event) => this._handleCSVDrop(event))
    return handles(
      // If a second tool of this kind is open, the file goes to the one that it is dropped on.
      listen(this.domNode, 'drop', handleDrop),
      listen(document, 'dragenter', allowDrop),
      listen(document, 'dragover', allowDrop),
      listen(document, 'drop', handleDrop),
    )
  }

  showFileDialog(): void {
    this.fileInput.click()
  }

  fileSelected(): void {
    void this._processFiles([...(this.fileInput.files ?? [])])
    // Allow the user to select the same file again.
    this.fileInput.value = ''
  }

  _handleCSVDrop(event: DragEvent): void {
    // Another tool may have accepted the file already.
    if (event.defaultPrevented) return
    event.preventDefault()
    if (!this.isBusy) void this._processFiles([...(event.dataTransfer?.files ?? [])])
  }

  private get isBusy(): boolean {
    return this.selectButton.disabled
  }

  private set isBusy(isBusy: boolean) {
    this.selectButton.disabled = isBusy
    this.selectButton.classList.toggle('kesto-state-disabled', isBusy)
    // Screen readers announce the results when they are complete, not after each step.
    this.attached('results').ariaBusy = isBusy ? 'true' : null
  }

  async _processFiles([file]: File[]): Promise<void> {
    if (!file) return
    await this.runTask(async (signal) => {
      if (!/\.csv/i.test(file.name)) {
        this.rejectFile(this.nls.error.notCSVFile)
        return
      }
      const text = readText(await file.arrayBuffer())
      if (signal.aborted) return
      // Text files never contain this character, but images and workbooks do, whatever their names are.
      if (text.includes('\0')) this.rejectFile(this.nls.error.notCSVFile)
      else await this._processCSVData(text)
    })
  }

  /** Cancels the previous task and starts another one. If that fails, shows the error. */
  private async runTask(task: (signal: AbortSignal) => Promise<void>): Promise<void> {
    const signal = this.beginTask()
    this.isBusy = true
    try {
      await task(signal)
    } catch (reason) {
      if (signal.aborted) return
      this.isBusy = false
      this.attached('results').hidden = true
      const { fetchingCSV, openQuote } = this.nls.error
      const quoteError = reason instanceof UnclosedQuoteError && substitute([reason.row], openQuote)
      if (!quoteError) console.error(reason)
      this.showMessage(substitute([quoteError || (reason as Error).message], fetchingCSV))
    }
  }

  private async _processCSVData(text: string): Promise<void> {
    const { nls, config } = this
    const { CSVEmptyFile, CSVNoRecords, tooManyRecords } = nls.error
    const separator = detectSeparator(text, separators)
    const [heading = [], ...records] = text.length > 2 ? readRows(text, separator) : []
    if (text.length <= 2) this.rejectFile(CSVEmptyFile)
    else if (!records.length) this.rejectFile(CSVNoRecords)
    else if (!(records.length <= Number.parseInt(String(config.maxRowCount), 10)))
      this.rejectFile(substitute([config.maxRowCount], tooManyRecords))
    else {
      const added = addedFields(config).map(({ fieldName }) => fieldName)
      const reservedNames = [idField, spareField, config.intersectField, ...added]
      this.table = new CsvTable(
        heading,
        records,
        separator,
        (columnNumber) => substitute([columnNumber], nls.column),
        reservedNames,
      )
      this.showColumnSelects(
        this.table,
        this.table.findCoordinateColumns(config.latFields, config.longFields, this.isInDegrees),
      )
      await this.plot(this.table)
    }
  }

  private showColumnSelects(
    { columns }: CsvTable,
    selectedColumns: [latitude: number, longitude: number],
  ): void {
    for (const [index, select] of [this.latitude, this.longitude].entries()) {
      select.replaceChildren(
        new Option(),
        ...columns.map(({ title }, columnIndex) => new Option(title, `${columnIndex}`)),
      )
      select.value = selectedColumns[index]! < 0 ? '' : String(selectedColumns[index])
    }
    this.attached('columnsNode').hidden = false
  }

  // The points

  private get isInDegrees(): boolean {
    return new FormData(this.form).get('rdProjection') === 'latlon'
  }

  private replot(): void {
    const { table } = this
    if (table && this.latitude.value && this.longitude.value) void this.runTask(() => this.plot(table))
  }

  private async plot(table: CsvTable): Promise<void> {
    const { map, nls, config, abortController, isInDegrees } = this
    const { signal } = abortController
    if (!this.latitude.value || !this.longitude.value) {
      this.clearCSVResults()
      // Let the user select the columns.
      this.table = table
      this.attached('columnsNode').hidden = false
      this.showMessage(nls.error.invalidCoord, this.latitude.value ? this.longitude : this.latitude)
      return
    }
    const results = this.attached('results')
    results.hidden = false
    results.scrollIntoView({ block: 'nearest' })
    // The button loses the focus when it is disabled.
    if ([document.body, this.selectButton].includes(document.activeElement as HTMLElement))
      results.focus({ preventScroll: true })
    this.showCounts('resultsLoading', nls.results.csvLoaded, table.length)
    this.showProgress('resultsLoading', 'complete')
    const points: Graphic[] = []
    await load(map.spatialReference)
    for (let row = 0; row < table.length; row++) {
      if (row % rowsPerTask === 0) {
        this.showCounts('resultsPlotting', nls.results.recordsPlotted, points.length, table.length)
        await nextTask()
        if (signal.aborted) return
      }
      const latitude = table.cell(row, Number(this.latitude.value)) ?? ''
      const longitude = table.cell(row, Number(this.longitude.value)) ?? ''
      const position = locate(latitude, longitude, isInDegrees)
      if (typeof position === 'string')
        this.errorList.push({ row: row + 2, issue: position, latitude, longitude })
      else {
        const attributes = {
          ...table.attributesOf(row),
          [idField]: row + 1,
          [config.intersectField]: config.valueOut,
        }
        points.push(new Graphic(new Point(position, webMercator), null, attributes))
      }
    }
    this.showCounts('resultsPlotting', nls.results.recordsPlotted, points.length, table.length)
    this.showProgress('resultsPlotting', 'complete')
    this.showCounts('enrichErrors', nls.results.recordsError, this.errorList.length)
    this.attached('messagesNode').hidden = this.attached('enrichErrors').hidden = !this.errorList.length
    this.attached('enrichErrors').scrollIntoView({ block: 'nearest' })
    this.removeLayer()
    this.featureLayer = makeLayer(points, table, config, nls)
    map.addLayer(this.featureLayer)
    this.clearButton.disabled = false
    this._zoomToData(points)
    const isPlotOnly = this.attached<HTMLInputElement>('chkboxPlotOnly').checked
    this.attached('widgetsResultsTableBody').hidden = isPlotOnly
    if (isPlotOnly) this.isBusy = false
    else this._enrichData(points)
  }

  private _zoomToData(points: Graphic[]): void {
    if (!points.length || this.state === 'closed') return
    const multipoint = new Multipoint(webMercator)
    for (const { geometry } of points) multipoint.addPoint(geometry as Point)
    goTo(this.map, multipoint, { expand: 1.05 }).catch((error) => {
      if (!this.map.destroyed) console.error(error)
    })
  }

  // Looking up areas

  private _enrichData(points: Graphic[]): void {
    for (const lookup of this.lookups) lookup.start(points, this.abortController.signal)
    if (!this.lookups.length) this._syncComplete()
  }

  /** Called when a lookup has finished or failed. */
  private _syncComplete(): void {
    if (this.lookups.some(({ state }) => state === 'processing')) return
    this.isBusy = false
    // Other tools, such as the attribute table, may have read the points before.
    this.featureLayer?.onEditsComplete([], [], [])
    this.downloadButton.hidden = this.lookups.some(({ state }) => state === 'error')
  }

  downloadCSVResults(): void {
    const { featureLayer, table } = this
    const datas = featureLayer!.graphics.map((point) => getOriginalAttributes(point, table!))
    void CSVUtils.exportCSVFromFeatureLayer(this.nls.savingCSV, featureLayer!, { fromClient: true, datas })
  }

  // Messages

  showErrorTable(): void {
    const [button, list] = [this.attached('enrichErrors'), this.attached('enrichErrorsList')]
    const { results, issues } = this.nls
    list.hidden = !list.hidden
    button.ariaExpanded = String(!list.hidden)
    if (list.hidden) return
    list.replaceChildren(
      ...this.errorList.map(({ row, issue, latitude, longitude }) => {
        const reason = substitute([latitude, longitude], issues[issue])
        return make('li', '', { textContent: `${substitute([row], results.recordsErrorList)}: ${reason}` })
      }),
    )
    list.scrollIntoView({ block: 'nearest' })
  }

  private beginTask(): AbortSignal {
    this.abortController.abort()
    this.abortController = new AbortController()
    this._resetResults()
    return this.abortController.signal
  }

  private _resetResults(): void {
    const { csvLoaded, recordsPlotted } = this.nls.results
    this.errorList = []
    this.downloadButton.hidden = true
    for (const name of ['messagesNode', 'enrichErrors', 'enrichErrorsList']) this.attached(name).hidden = true
    this.attached('enrichErrors').ariaExpanded = 'false'
    this.showCounts('resultsLoading', csvLoaded, 0)
    this.showCounts('resultsPlotting', recordsPlotted, 0, 0)
    for (const name of ['resultsLoading', 'resultsPlotting'] as const) this.showProgress(name, 'processing')
    for (const lookup of this.lookups) lookup.reset()
  }

  clearCSVResults(): void {
    this.beginTask()
    this.removeLayer()
    this.table = null
    this.attached('columnsNode').hidden = this.attached('results').hidden = true
    this.isBusy = false
    this.clearButton.disabled = true
  }

  private removeLayer(): void {
    if (!this.featureLayer) return
    hidePopupOf(this.map, this.featureLayer)
    this.map.removeLayer(this.featureLayer)
    this.featureLayer = null
  }

  private rejectFile(message: string): void {
    this.clearCSVResults()
    this.showMessage(message)
  }

  /** Shows a message. When it is closed, the focus returns to a control of the form. */
  private showMessage(message: string, focusTarget: HTMLElement = this.selectButton): void {
    focusTarget.focus()
    new Message({ text: message })
  }

  private showCounts(attachPoint: string, text: string | PluralForms, ...counts: number[]): void {
    this.attached(attachPoint).textContent = substitute(
      counts.map((count) => numberFormat({}).format(count)),
      formFor(counts[0]!, text),
    )
  }

  private showProgress(name: 'resultsLoading' | 'resultsPlotting', state: 'processing' | 'complete'): void {
    showState(this.attached(`${name}Image`), state, this.nls)
  }
}
