import type Popup from 'corvane/controls/Popup'
import type Geometry from 'corvane/geometry/Geometry'
import Point from 'corvane/geometry/Point'
import Polygon from 'corvane/geometry/Polygon'
import type Graphic from 'corvane/graphic'
import type Layer from 'corvane/layers/layer'
import type CorvaneMap from 'corvane/map'
import takeClicks, { type Clicks } from 'corvane/map/takeClicks'
import deliverReport from 'corvane/tasks/vettra/deliverReport'
import { resumeReport } from 'corvane/tasks/vettra/resumeReports'
import { withoutQuery } from 'corvane/urlUtils'
import MapManager from 'kesto/MapManager'
import Control from 'toolkit/Control'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import InfoWindowContent from './InfoWindowContent'
import type texts from './nls/strings.json'
import type ReportConfig from './ReportConfig'
import type { ReportLayer } from './ReportConfig'
import { type SelectableLayer, selectableLayers } from './reportLayers'

export interface DialogOptions {
  config: ReportConfig
  nls: typeof texts
  map: CorvaneMap
  portalUrl: string
  /** The pop-up for the form, which replaces the map's own. */
  popup: Popup
  /** The forms that are waiting until the current one is closed, with functions to show them. */
  waitingForms: Map<InfoWindowContent, () => void>
}

interface Events {
  /** The form has opened, and needs room on the map. */
  'select-feature': []
  'draw-end': []
  /** The form has closed. Tools that were activated after this time keep the map's clicks. */
  'info-window-hide': [time: number]
  message: [message: string, title: string]
  error: [message: string, failure?: Error]
}

/** The common part of both ways to report an error: select a layer, fill in the form at the location, and send it. */
export default abstract class ReportDialog extends Control<Events> {
  /** The open form. */
  infoWindowContent: InfoWindowContent | null = null
  selectLayer = this.attached<HTMLSelectElement>('selectLayer')

  /** The tab's title, and the event to fire when its form opens. */
  protected abstract readonly tab: { title: string; event: 'select-feature' | 'draw-end' }
  private layers: SelectableLayer[]
  #url = ''
  #sessionId = 1
  #popupHandle: Handle | null = null
  /** While the form is open, clicks on the map don't open other pop-ups in its place. */
  #clicks: Clicks | null = null
  #shownAt = 0
  #sendingCount = 0

  constructor(
    protected options: DialogOptions,
    template: string,
    baseClass: string,
  ) {
    super({ template, texts: options, baseClass })
    this.layers = selectableLayers(options.map, options.config.layers)
    for (const { id, alias } of this.layers) this.selectLayer.add(new Option(alias, id))
    this.listen(this.selectLayer, 'change', () => this.updateLayer())
    this.own(options.popup.on('hide', () => this.#handleHide()))
    this.own({ remove: () => this.#releaseMap() })
  }

  setVqsUrl(url: string): void {
    this.#url = url
  }

  setReviewerSession(id: unknown): void {
    const session = Math.trunc(Number(String(id ?? '').trim() || Number.NaN))
    this.#sessionId = Number.isNaN(session) ? 1 : session
  }

  /** Starts again, without a layer. */
  reset(): void {
    this.selectLayer.value = ''
    this.updateLayer()
  }

  /** Takes the map's clicks if a layer is selected. Tools that were activated after `time` have priority. */
  abstract activate(time?: number): void
  abstract deactivate(): void
  /** Updates the dialog after a selection. `layer` is undefined if none is selected, or if the map lacks it. */
  protected abstract showLayer(layer: ReportLayer | undefined): void

  protected get layer(): SelectableLayer | undefined {
    // Use the index, because layers of different maps may have the same ID. The first option stands for no layer.
    return this.layers[this.selectLayer.selectedIndex - 1]
  }

  /** The selected layer on the map. If its features are stored in the web map, it may consist of several layers. */
  protected get mapLayers(): Layer[] {
    const { layer, options } = this
    const { map } = options
    const { entry } = layer ?? {}
    // Without a web map, only the ID is known.
    const id = entry?.id ?? (map.itemInfo ? '' : (layer?.id ?? ''))
    const parts = entry?.featureCollection?.layers ?? []
    return [id, ...parts.map((part) => part.id ?? '')].flatMap((layerId) => map.getLayer(layerId) ?? [])
  }

  private updateLayer(): void {
    const { layer } = this
    const isOnMap = !layer || this.mapLayers.length > 0
    this.showLayer(isOnMap ? layer : undefined)
    if (!isOnMap) this.emit('error', this.options.nls.errorMapService)
  }

  /** Opens the form for a feature or location, and sends the report. */
  protected openForm(graphic: Graphic, time?: number): void {
    const { config, nls, portalUrl, popup, waitingForms } = this.options
    const { includeReportedBy, defaultUserName } = config
    const form = new InfoWindowContent({
      nls,
      portalUrl,
      includeReportedBy,
      defaultUserName,
      graphic,
      vqsUrl: this.#url,
      sessionId: this.#sessionId,
      title: this.tab.title,
      layerName: this.layer?.alias ?? '',
    })
    form.on('report-submit', () => void this.#send(form, graphic))
    form.on('sign-out', () => {
      if (waitingForms.delete(form)) form.destroy()
      else if (this.infoWindowContent === form) popup.close()
    })
    this.#showForm(form, graphic, time)
  }

  /** Shows a form. If another one is open, waits until the user has finished that. */
  #showForm(form: InfoWindowContent, graphic: Graphic, time = performance.now()): void {
    const { popup, map, nls, waitingForms } = this.options
    if (popup.isShowing) {
      waitingForms.set(form, () => this.#showForm(form, graphic, time))
      this.#bringIntoView(popup.location!)
      this.emit(this.tab.event)
      return
    }
    const anchor = anchorOf(graphic.geometry!)
    this.infoWindowContent = form
    this.#clicks = takeClicks(map, () => handles(), { time })
    this.#popupHandle = handles(MapManager.getInstance().addWindow(popup), this.#clicks)
    this.#shownAt = time
    popup.setTitle(nls.infoWindowTitle).setContent(form)
    popup.resize(300, 600)
    popup.updateHighlight(map, graphic)
    popup.show(anchor)
    this.#bringIntoView(anchor)
    form.focus()
    this.emit(this.tab.event)
  }

  /** The user may have moved the map in the meantime. */
  #bringIntoView(point: Point): void {
    const { map, popup } = this.options
    if (!map.extent.contains(point)) void map.centerAt(point).then(() => popup.reposition())
  }

  /** Called when the pop-up has closed. Destroys the form, unless its report is being sent. */
  #handleHide(): void {
    const { popup, waitingForms, map } = this.options
    const form = this.infoWindowContent
    // The dialog of the other tab may have opened the next form by now.
    if (!form || popup.isShowing) return
    this.infoWindowContent = null
    // The pop-up destroys its content when it gets new content.
    if (form.isSending) form.domNode.remove()
    else {
      const { report, isSignedOut } = form
      form.destroy()
      // If the user has written something, offer it on the map, because it is easy to press Escape by mistake.
      if (report.attributes.notes && !isSignedOut && !map.destroyed) this.#offerReport(report)
    }
    const time = this.#clicks?.isActive ? performance.now() : this.#shownAt
    this.#releaseMap()
    const [next] = waitingForms
    if (next) {
      waitingForms.delete(next[0])
      next[1]()
    } else {
      this.emit('info-window-hide', time)
      this.activate(time)
    }
  }

  #releaseMap(): void {
    this.#popupHandle?.remove()
    this.#popupHandle = this.#clicks = null
  }

  async #send(form: InfoWindowContent, graphic: Graphic): Promise<void> {
    const { popup, nls, map } = this.options
    const time = performance.now()
    const { report } = form
    form.isSending = true
    popup.close()
    this.#updateSending(1)
    try {
      await deliverReport(this.#url, report)
      form.finish()
      if (!this.destroyed) this.emit('message', '', nls.reportMessage)
    } catch (error) {
      form.isSending = false
      form.hasFailed = true
      // The next page sends the report.
      if (form.isSignedOut || map.destroyed) return
      if (this.destroyed) {
        const { report: failedReport } = form
        form.destroy()
        this.#offerReport(failedReport, error as Error)
        return
      }
      // Show the form again for another attempt, once the user has finished the current one.
      this.#showForm(form, graphic, time)
      this.emit('error', (error as Error).message || nls.errorReportMessage, error as Error)
    } finally {
      this.#updateSending(-1)
    }
  }

  #offerReport(report: InfoWindowContent['report'], failure = new Error('')): void {
    resumeReport(this.options.map, { ...report, address: withoutQuery(this.#url) }, failure)
  }

  #updateSending(change: 1 | -1): void {
    this.#sendingCount += change
    this.attached('sendingNode').hidden = !this.#sendingCount
  }
}

/** The point that the form's pop-up points to. */
export function anchorOf(geometry: Geometry): Point {
  if (geometry instanceof Point) return geometry
  return (geometry instanceof Polygon && geometry.getCentroid()) || geometry.getExtent()!.getCenter()
}
