import Multipoint from 'corvane/geometry/Multipoint'
import Point from 'corvane/geometry/Point'
import { load } from 'corvane/geometry/projection'
import Graphic from 'corvane/graphic'
import { substitute } from 'corvane/lang'
import readRows, { OpenQuote, separatorOf } from 'corvane/layers/csv/readRows'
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
import formFor, { type Forms } from 'toolkit/formFor'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import { escapeHTML } from 'toolkit/template'
import CsvTable from './CsvTable'
import type DarUzuzurConfig from './DarUzuzurConfig'
import defaults from './defaults'
import LookupLine from './LookupLine'
import locate, { type Issue } from './locate'
import makeLayer, { addedFields, idField, spareField, writtenOf } from './makeLayer'
import { itemsOf, layersOf, namesOf } from './mapLayers'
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
const part = 5000

/** Shows the rows of a file as points on the map, and adds the attributes of the areas that contain them. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'brightwell-widget-daruzuzur'
  static override defaults = defaults

  declare config: DarUzuzurConfig
  declare defaults: typeof defaults
  featureLayer: FeatureLayer | null = null
  errorList: BadRecord[] = []

  private table: CsvTable | null = null
  private lines: LookupLine[] = []
  /** Cancels the current work on the file. */
  private work = new AbortController()
  private drops: Handle | null = null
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
    const layers = itemsOf(map).flatMap(layersOf)
    const found = findLayersOnMap(config.enrichLayers.map(namesOf), layers, namesOf, map)
    this.lines = config.enrichLayers.map((layer, index) => {
      // Use the layer's current name and URL on the map.
      const { label, url } = found[index] ?? layer
      const line = this.own(new LookupLine({ ...layer, label, url }, config, nls))
      line.placeAt(this.attached('widgetsResultsTableBody')).on('end', () => this._syncComplete())
      return line
    })
    this.listen(this.selectButton, 'click', () => this.showFileDialog())
    this.listen(this.fileInput, 'change', () => this.fileSelected())
    this.listen(this.form, 'change', () => this.plotAgain())
    this.listen(this.form, 'submit', (event) => event.preventDefault())
    this.listen(this.clearButton, 'click', () => {
      this.clearCSVResults()
      this.selectButton.focus()
    })
    this.listen(this.downloadButton, 'click', () => this.downloadCSVResults())
    this.listen(this.attached('enrichErrors'), 'click', () => this.showErrorTable())
    this.own({ remove: () => this.letGo() })
    this._resetResults()
    this.clearButton.disabled = true
  }

  override onOpen(): void {
    this.drops ??= this.takeDrops()
  }

  /** The points stay on the map, and a lookup in progress continues. */
  override onClose(): void {
    this.drops?.remove()
    this.drops = null
  }

  private letGo(): void {
    this.onClose()
    this.work.abort()
    this.removeLayer()
  }

  // The file

  /** Accepts files anywhere on the page, because the browser would otherwise leave the page to open them. */
  private takeDrops(): Handle {
    const onFiles = (handle: (event: DragEvent) => void) => (event: DragEvent) => {
      if (event.dataTransfer?.types.includes('Files')) handle(event)
    }
    const allow = onFiles((event) => event.preventDefault())
    const take = onFiles((event) => this._handleCSVDrop(event))
    return handles(
      // If a second tool of this kind is open, the file goes to the one that it is dropped on.
      listen(this.domNode, 'drop', take),
      listen(document, 'dragenter', allow),
      listen(document, 'dragover', allow),
      listen(document, 'drop', take),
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
    await this.attempt(async (signal) => {
      if (!/\.csv/i.test(file.name)) {
        this.refuse(this.nls.error.notCSVFile)
        return
      }
      const text = readText(await file.arrayBuffer())
      if (signal.aborted) return
      // Text files never contain this character, but images and workbooks do, whatever their names are.
      if (text.includes('\0')) this.refuse(this.nls.error.notCSVFile)
      else await this._processCSVData(text)
    })
  }

  /** Cancels the previous task and starts another one. If that fails, shows the error. */
  private async attempt(task: (signal: AbortSignal) => Promise<void>): Promise<void> {
    const signal = this.begin()
    this.isBusy = true
    try {
      await task(signal)
    } catch (reason) {
      if (signal.aborted) return
      this.isBusy = false
      this.attached('results').hidden = true
      const { fetchingCSV, openQuote } = this.nls.error
      const row = reason instanceof OpenQuote && substitute([reason.row], openQuote)
      if (!row) console.error(reason)
      this.tell(substitute([row || (reason as Error).message], fetchingCSV))
    }
  }

  private async _processCSVData(text: string): Promise<void> {
    const { nls, config } = this
    const { CSVEmptyFile, CSVNoRecords, tooManyRecords } = nls.error
    const separator = separatorOf(text, separators)
    const [heading = [], ...records] = text.length > 2 ? readRows(text, separator) : []
    if (text.length <= 2) this.refuse(CSVEmptyFile)
    else if (!records.length) this.refuse(CSVNoRecords)
    else if (!(records.length <= Number.parseInt(String(config.maxRowCount), 10)))
      this.refuse(substitute([config.maxRowCount], tooManyRecords))
    else {
      const added = addedFields(config).map(({ fieldName }) => fieldName)
      const taken = [idField, spareField, config.intersectField, ...added]
      this.table = new CsvTable(
        heading,
        records,
        separator,
        (place) => substitute([place], nls.column),
        taken,
      )
      this.offerColumns(this.table, this.table.findPlaces(config.latFields, config.longFields))
      await this.plot(this.table)
    }
  }

  private offerColumns({ columns }: CsvTable, places: [latitude: number, longitude: number]): void {
    for (const [index, select] of [this.latitude, this.longitude].entries()) {
      select.replaceChildren(
        new Option(),
        ...columns.map(({ title }, place) => new Option(title, `${place}`)),
      )
      select.value = places[index]! < 0 ? '' : String(places[index])
    }
    this.attached('columnsNode').hidden = false
  }

  // The points

  private plotAgain(): void {
    const { table } = this
    if (table && this.latitude.value && this.longitude.value) void this.attempt(() => this.plot(table))
  }

  private async plot(table: CsvTable): Promise<void> {
    const { map, nls, config, work } = this
    const { signal } = work
    if (!this.latitude.value || !this.longitude.value) {
      this.clearCSVResults()
      // Let the user select the columns.
      this.table = table
      this.attached('columnsNode').hidden = false
      this.tell(nls.error.invalidCoord, this.latitude.value ? this.longitude : this.latitude)
      return
    }
    const results = this.attached('results')
    results.hidden = false
    results.scrollIntoView({ block: 'nearest' })
    // The button loses the focus when it is disabled.
    if ([document.body, this.selectButton].includes(document.activeElement as HTMLElement))
      results.focus({ preventScroll: true })
    this.say('resultsLoading', nls.results.csvLoaded, table.length)
    this.show('resultsLoading', 'complete')
    const isInDegrees = new FormData(this.form).get('rdProjection') === 'latlon'
    const points: Graphic[] = []
    await load(map.spatialReference)
    for (let row = 0; row < table.length; row++) {
      if (row % part === 0) {
        this.say('resultsPlotting', nls.results.recordsPlotted, points.length, table.length)
        await nextTask()
        if (signal.aborted) return
      }
      const latitude = table.cell(row, Number(this.latitude.value)) ?? ''
      const longitude = table.cell(row, Number(this.longitude.value)) ?? ''
      const place = locate(latitude, longitude, isInDegrees)
      if (typeof place === 'string') this.errorList.push({ row: row + 2, issue: place, latitude, longitude })
      else {
        const attributes = {
          ...table.attributesOf(row),
          [idField]: row + 1,
          [config.intersectField]: config.valueOut,
        }
        points.push(new Graphic(new Point(place, webMercator), null, attributes))
      }
    }
    this.say('resultsPlotting', nls.results.recordsPlotted, points.length, table.length)
    this.show('resultsPlotting', 'complete')
    this.say('enrichErrors', nls.results.recordsError, this.errorList.length)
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
    const all = new Multipoint(webMercator)
    for (const { geometry } of points) all.addPoint(geometry as Point)
    goTo(this.map, all, { expand: 1.05 }).catch((error) => {
      if (!this.map.destroyed) console.error(error)
    })
  }

  // Looking up areas

  private _enrichData(points: Graphic[]): void {
    for (const line of this.lines) line.start(points, this.work.signal)
    if (!this.lines.length) this._syncComplete()
  }

  /** Called when a lookup has finished or failed. */
  private _syncComplete(): void {
    if (this.lines.some(({ state }) => state === 'processing')) return
    this.isBusy = false
    this.downloadButton.hidden = this.lines.some(({ state }) => state === 'error')
  }

  downloadCSVResults(): void {
    const { featureLayer, table } = this
    const datas = featureLayer!.graphics.map((point) => writtenOf(point, table!))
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

  private begin(): AbortSignal {
    this.work.abort()
    this.work = new AbortController()
    this._resetResults()
    return this.work.signal
  }

  private _resetResults(): void {
    const { csvLoaded, recordsPlotted } = this.nls.results
    this.errorList = []
    this.downloadButton.hidden = true
    for (const name of ['messagesNode', 'enrichErrors', 'enrichErrorsList']) this.attached(name).hidden = true
    this.attached('enrichErrors').ariaExpanded = 'false'
    this.say('resultsLoading', csvLoaded, 0)
    this.say('resultsPlotting', recordsPlotted, 0, 0)
    for (const name of ['resultsLoading', 'resultsPlotting'] as const) this.show(name, 'processing')
    for (const line of this.lines) line.reset()
  }

  clearCSVResults(): void {
    this.begin()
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

  private refuse(message: string): void {
    this.clearCSVResults()
    this.tell(message)
  }

  /** Shows a message. When it is closed, the focus returns to a control of the form. */
  private tell(message: string, next: HTMLElement = this.selectButton): void {
    next.focus()
    new Message({ text: message })
  }

  private say(place: string, text: string | Forms, ...counts: number[]): void {
    this.attached(place).textContent = substitute(
      counts.map((count) => numberFormat({}).format(count)),
      formFor(counts[0]!, text),
    )
  }

  private show(place: 'resultsLoading' | 'resultsPlotting', state: 'processing' | 'complete'): void {
    showState(this.attached(`${place}Image`), state, this.nls)
  }
}
