import Popup from 'corvane/controls/Popup'
import takeClicks, { type Clicks } from 'corvane/map/takeClicks'
import jsapi from 'corvane/nls/jsapi'
import BaseWidget from 'kesto/BaseWidget'
import DrawBox from 'kesto/controls/DrawBox'
import Message from 'kesto/controls/Message'
import TabContainer from 'kesto/controls/TabContainer'
import PanelManager from 'kesto/PanelManager'
import showMissingLayers from 'kesto/showMissingLayers'
import changeTexts from 'toolkit/changeTexts'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import make from 'toolkit/make'
import DrawErrorDialog from './DrawErrorDialog'
import type texts from './nls/strings.json'
import type ReportConfig from './ReportConfig'
import type ReportDialog from './ReportDialog'
import { missingLayerNames } from './reportLayers'
import SelectFeatureDialog from './SelectFeatureDialog'

/** Reports errors in the map's data to the people who maintain it. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'vqs-widget-report-feature'

  declare config: ReportConfig
  /** Null if no service is configured for reports. */
  tabContainer: TabContainer | null = null
  selectFeatureDialog!: SelectFeatureDialog
  drawErrorDialog!: DrawErrorDialog
  #dialog: ReportDialog | null = null
  /** While the user selects features, clicks on the map don't open pop-ups. */
  #clicks: Clicks | null = null
  #tooltip: Handle | null = null

  override postCreate(): void {
    super.postCreate()
    const { config, nls, map, appConfig } = this
    if (!config.vqsUrl) {
      this.attached('content').replaceWith(make('p', '', { textContent: nls.noService }))
      return
    }
    showMissingLayers(this.attached('missingLayersNode'), missingLayerNames(map, config.layers))
    const popup = this.own(new Popup())
    popup.on('show', () => appInfo.isRunInMobile && popup.maximize())
    const options = { config, nls, map, popup, waitingForms: new Map(), portalUrl: appConfig.portalUrl ?? '' }
    const drawBox = new DrawBox({ map, types: ['point', 'polyline', 'polygon'], showClear: false })
    this.selectFeatureDialog = new SelectFeatureDialog(options)
    this.drawErrorDialog = new DrawErrorDialog(options, drawBox)
    for (const dialog of [this.selectFeatureDialog, this.drawErrorDialog]) {
      this.own(dialog)
      dialog.setVqsUrl(config.vqsUrl)
      dialog.setReviewerSession(config.sessionID)
      dialog.on('select-feature', () => this.close())
      dialog.on('draw-end', () => this.close())
      dialog.on('info-window-hide', (time) => {
        this.requestedAt = time
        this.open()
      })
      dialog.on('message', (message, title) => this.showMessage(message, title))
      dialog.on('error', (message, failure) => this.showError(message, failure))
    }
    this.selectFeatureDialog.placeAt(this.attached('selectFeatureDialogNode'), 'replace')
    this.drawErrorDialog.placeAt(this.attached('drawErrorDialogNode'), 'replace')
    const tips = [
      [this.selectFeatureDialog.selectionToolbar, nls.selectFeatureMapPoint],
      [drawBox.drawToolBar, nls.drawFeatureMapPoint],
    ] as const
    for (const [toolbar, text] of tips)
      toolbar!.on('active-change', ({ isReceivingClicks }) => {
        this.#tooltip?.remove()
        this.#tooltip = isReceivingClicks ? changeTexts(jsapi.toolbars.draw, { addPoint: () => text }) : null
      })
    const tabs = [
      { title: nls.select, content: this.attached('selectTabNode') },
      { title: nls.draw, content: this.attached('drawTabNode') },
    ]
    this.tabContainer = this.own(new TabContainer({ tabs }, this.attached('content')))
    this.tabContainer.on('tabChanged', (title) => this.#openTab(title))
  }

  override startup(): void {
    super.startup()
    this.selectFeatureDialog?.startup()
    this.drawErrorDialog?.startup()
    this.tabContainer?.startup()
  }

  override onOpen(): void {
    this.#activateDialog(this.requestedAt)
  }

  override onActive(): void {
    this.#activateDialog()
  }

  override onClose(): void {
    this.#dialog?.deactivate()
    this.#releaseClicks()
  }

  override destroy(): void {
    this.#releaseClicks()
    super.destroy()
  }

  open(): void {
    const panel = this.getPanel()
    if (panel && !this.destroyed) void PanelManager.getInstance().openPanel(panel)
  }

  /** Closes the panel, so that the map is free for the form. */
  close(): void {
    const panel = this.getPanel()
    if (panel) void PanelManager.getInstance().closePanel(panel)
  }

  showMessage(message: string, title?: string): void {
    new Message({ text: message, title })
  }

  /** Shows an error as text, because it may come from a service. */
  showError(message: string, failure?: Error): void {
    new Message({ text: message, title: this.nls.errorTitle })
    console.error(failure ?? message)
  }

  #openTab(title: string): void {
    const { selectFeatureDialog, drawErrorDialog, nls } = this
    this.#dialog?.reset()
    this.#dialog = title === nls.select ? selectFeatureDialog : drawErrorDialog
    this.#dialog.reset()
    if (this.state !== 'closed') this.#activateDialog()
  }

  #activateDialog(time?: number): void {
    if (!this.#dialog) return
    this.#clicks?.remove()
    const isSelecting = this.#dialog === this.selectFeatureDialog
    const options = { time, node: this.domNode }
    this.#clicks = isSelecting ? takeClicks(this.map, () => handles(), options) : null
    this.#dialog.activate(time)
  }

  #releaseClicks(): void {
    this.#clicks?.remove()
    this.#clicks = null
  }
}
