import type { AnalysisToolOptions } from 'corvane/controls/analysis/AnalysisTool'
import utils from 'corvane/controls/analysis/utils'
import type { Credential } from 'corvane/IdentityManager'
import { SignInCanceled } from 'corvane/identity/SignInCanceled'
import { substitute } from 'corvane/lang'
import analysisTexts from 'corvane/nls/analysis'
import BaseWidget from 'kesto/BaseWidget'
import ViewStack from 'kesto/controls/ViewStack'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import portalUrlUtils from 'kesto/portalUrlUtils'
import portalUtils from 'kesto/portalUtils'
import showFailure from 'kesto/utils/showFailure'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import registry from 'toolkit/registry'
import type AnalysisConfig from './AnalysisConfig'
import type { ToolEntry, ToolSetting } from './AnalysisConfig'
import layerUtil, { type MapLayer } from './layerUtil'
import type texts from './nls/strings.json'
import PrivilegeUtil from './PrivilegeUtil'
import ToolRun, { type ToolForm } from './ToolRun'
import toolSettings, { hasForm, type LayerParameter } from './toolSettings'
import toolValidate, { fits } from './toolValidate'

const toolTexts = analysisTexts.analysisTools as unknown as Record<string, string>

const views = { tools: 0, tool: 1, messages: 2 }

/** Analyzes the map's layers with the portal's analysis service. Shows a list of tools, each with its form. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-analysis'

  declare config: AnalysisConfig
  override name = 'Analysis'
  privilegeUtil = new PrivilegeUtil(null)
  toolCountInList = 0
  currentStack = views.tools
  #stack!: ViewStack
  #run: ToolRun | null = null
  #runs = new Set<ToolRun>()
  /** Whether the widget itself is asking the user to sign in. In the meantime, `onSignIn` does nothing. */
  #isSigningIn = false
  #pendingCheck: Promise<unknown> | undefined
  /** The open tool, until the user begins to fill in its form. */
  #untouchedTool: ToolSetting | null = null

  override startup(): void {
    super.startup()
    const panels = ['toolsView', 'toolPanel', 'messagePanel'].map((name) => this.attached(name))
    this.#stack = this.own(new ViewStack({ views: panels })).placeAt(this)
    this.#stack.startup()
    for (const name of ['homeBtn', 'listBtn'])
      this.listen(this.attached(name), 'click', () => this._switchToPrevious())
    this.listen(this.attached('backBtn'), 'click', () => this.showForm())
    this.listen(this.attached('resultsBtn'), 'click', () => this.#showMessages())
    // Safari doesn't focus buttons or checkboxes that are clicked.
    for (const type of ['focusin', 'pointerdown'] as const)
      this.listen(this.attached('toolCtr'), type, () => (this.#untouchedTool = null))
    this.own({ remove: () => this.#closeAll() })
    LayerInfos.getInstance(this.map, this.map.itemInfo).then(
      (model) => this.own(model.on('layerInfosChanged', (layerInfo) => layerInfo && this.#updateLayers())),
      (error) => console.error(error),
    )
    void this._checkValidation()
  }

  override onOpen(): void {
    this.#run?.control.showGraphics?.(this.currentStack === views.tool)
  }

  /** Keeps the form, so that the user finds it unchanged after using another widget. */
  override onClose(): void {
    this._deactiveDrawTool()
    this.#run?.control.showGraphics?.(false)
  }

  override onDeActive(): void {
    this._deactiveDrawTool()
  }

  /** Loads the privileges again if another user has signed in. */
  override onSignIn(credential: Credential | undefined): void {
    if (this.#isSigningIn || credential?.userId === this.privilegeUtil.getUser()?.username) return
    this.#forgetUser()
    void this._checkValidation()
  }

  override onSignOut(): void {
    this.#forgetUser()
    this._noPrivilegeHandler(this.nls.privilegeError, () => this._checkValidation())
  }

  /** The URL of the portal that stores the user's results. */
  get userPortalUrl(): string {
    return this._getPortalUrl(this.privilegeUtil.getUserPortal())
  }

  _getPortalUrl(url: string | null = null): string {
    return portalUrlUtils.getStandardPortalUrl(url || this.appConfig.portalUrl || '')
  }

  /** A tool's standard name, even if the configuration renames it. */
  titleOf({ title }: { title: string }): string {
    return toolTexts[title] ?? ''
  }

  // The list of tools

  /** Checks the user's privileges, and lists the tools that they may use. */
  async _checkValidation(): Promise<void> {
    this.attached('toolsTbody').replaceChildren()
    this._noPrivilegeHandler('')
    const { analysisTools = [] } = this.config
    if (!analysisTools.length) return
    this._switchView(views.tools)
    const showResult = (result: true | string) => {
      // Users who are already signed in get no button to sign in.
      const signIn = this.privilegeUtil.getUser() ? undefined : () => this._checkValidation()
      if (result !== true) this._noPrivilegeHandler(result, signIn)
      else if (analysisTools.length === 1) this._initSingleTool(analysisTools[0]!)
      else void this._initToolList(analysisTools)
    }
    const container = this.attached('toolsView')
    if (portalUtils.getPortal(this._getPortalUrl())?.haveSignIn())
      return this.load(() => this.#checkPrivileges(), showResult, container)
    // Show the button to sign in instead of a loading indicator: signing in can take a while, and the user may have
    // closed its window.
    this.stopLoading(container)
    showResult(this.nls.privilegeError)
    const check = (this.#pendingCheck = this.#checkPrivileges())
    const result = await check
    if (check === this.#pendingCheck && !this.destroyed) {
      this._noPrivilegeHandler('')
      showResult(result)
    }
  }

  /** Returns true, or a message that says why the user may not run analyses. */
  async #checkPrivileges(): Promise<true | string> {
    const { privilegeError } = this.nls
    const { privilegeUtil } = this
    this.#isSigningIn = true
    try {
      const hasUser = await privilegeUtil.loadPrivileges(this._getPortalUrl())
      return (hasUser && privilegeUtil.canPerformAnalysis()) || privilegeError
    } catch (error) {
      const isDeclined = error instanceof SignInCanceled
      return isDeclined ? privilegeError : `${privilegeError} ${(error as Error).message}`
    } finally {
      this.#isSigningIn = false
    }
  }

  /** Shows a message instead of the tools, with a button to sign in or try again. Without a text, shows the tools. */
  _noPrivilegeHandler(text: string, signIn?: () => void): void {
    // Other errors may be temporary, so their button keeps its default label, "Try again".
    const label = text === this.nls.privilegeError ? kestoNls.itemSelector.signInNow : undefined
    showFailure(this.attached('noQueryTipSection'), stripHTML(text), signIn, label)
    this.attached('toolsSection').hidden = !!text
  }

  _initSingleTool(entry: ToolEntry): void {
    const setting = settingOf(entry)
    if (!setting) this._noPrivilegeHandler(this.nls.noToolTip)
    else if (!this.privilegeUtil.hasPrivileges(setting.privileges))
      this._noPrivilegeHandler(this.nls.privilegeError)
    else {
      this.toolCountInList = 1
      this.#open(setting)
    }
  }

  async _initToolList(entries: ToolEntry[]): Promise<void> {
    const permitted = entries.flatMap((entry, index) => {
      const setting = settingOf(entry)
      return setting && this.privilegeUtil.hasPrivileges(setting.privileges) ? [{ setting, index }] : []
    })
    this.toolCountInList = permitted.length
    if (!permitted.length) this._noPrivilegeHandler(this.nls.privilegeError)
    else if (permitted.length === 1) this.#open(permitted[0]!.setting)
    else
      await this.load(
        () => layerUtil.getLayerObjects(this.map),
        (layers) => {
          const rows = permitted.map(({ setting, index }) =>
            this._addTool(setting, index, toolValidate.isValid(layers, setting, this.privilegeUtil)),
          )
          this.attached('toolsTbody').replaceChildren(...rows)
          for (const [i, { setting }] of permitted.entries()) this.#addHelp(rows[i]!, setting)
        },
        this.attached('toolsSection'),
      )
  }

  /** Slow layers are added to the map when their service responds, which can make more tools available. */
  #updateLayers(): void {
    if (this.currentStack === views.tool && this.#untouchedTool)
      void this._switchToAnalysisTool(this.#untouchedTool)
    else if (this.currentStack === views.tools && this.toolCountInList > 1 && this.privilegeUtil.getUser())
      void this.#updateList()
  }

  /** Lists the tools again. If one of them had the focus, it keeps it. */
  async #updateList(): Promise<void> {
    const focused = this.attached('toolsTbody').querySelector('.tool:focus')?.textContent
    await this._initToolList(this.config.analysisTools ?? [])
    if (focused && document.activeElement === document.body) this.#focusTool(focused)
  }

  #focusTool(name: string | null): void {
    const tools = [...this.attached('toolsTbody').querySelectorAll<HTMLElement>('.tool')]
    tools.find(({ textContent }) => textContent === name)?.focus()
  }

  _addTool(setting: ToolSetting, index: number, isAvailable: boolean): HTMLElement {
    const row = make('tr', `tools-table-tr ${isAvailable ? (index % 2 ? 'odd' : 'even') : 'disabled'}`)
    row.title = isAvailable ? '' : this.nls.toolNotAvailable
    const button = make('button', 'tool', { type: 'button', disabled: !isAvailable })
    const icon = make('span', 'icon-div')
    icon.append(make('img', 'tool-icon', { src: this.folderUrl + setting.imgDisplay, alt: '' }))
    button.append(make('span', 'tool-name', { textContent: stripHTML(setting.toolLabel) }), icon)
    button.onclick = () => this.#open(setting)
    const cell = make('td', 'icon-td')
    cell.append(button)
    // Users without a mouse can't see the tooltip.
    if (!isAvailable) cell.append(make('p', 'tool-hint', { textContent: this.nls.toolNotAvailable }))
    row.append(cell, make('td', 'tooltip-td corvaneAnalysis'))
    return row
  }

  #addHelp(row: HTMLElement, setting: ToolSetting): void {
    if (!setting.showHelp) return
    row.querySelector('.tooltip-td')!.append(this.#createHelpLink(setting))
    const isSingleTenant = !portalUrlUtils.isOnline(this._getPortalUrl())
    utils.initHelpLinks(row, true, { helpFileName: helpFileOf(setting), isSingleTenant })
  }

  #createHelpLink({ toolLabel }: ToolSetting): HTMLElement {
    const name = stripHTML(toolLabel)
    const link = make('a', 'help-icon', {
      href: '#',
      title: name,
      ariaLabel: substitute({ name }, this.nls.about),
    })
    link.setAttribute('corvaneHelpTopic', 'toolDescription')
    return link
  }

  // The open tool

  _switchView(index: number): void {
    this.#run?.control.showGraphics?.(index === views.tool)
    this.currentStack = index
    this.#stack.switchView(index)
    for (const name of ['homeBtn', 'listBtn']) this.attached(name).hidden = this.toolCountInList < 2
    const resultsButton = this.attached('resultsBtn')
    resultsButton.hidden = !this.attached('runsNode').querySelector('.job-message, .output-item')
    // Also show the button on the form, so that users can return to a job that is still running.
    if (index === views.tool) this.attached('toolPanel').append(resultsButton)
    else if (index === views.tools) this.attached('toolsView').prepend(resultsButton)
  }

  /** Returns to the list and updates it, because results of the last tool may have made other tools available. */
  async _switchToPrevious(): Promise<void> {
    this._deactiveDrawTool()
    this._switchView(views.tools)
    await this._initToolList(this.config.analysisTools ?? [])
    if (this.currentStack !== views.tools) return
    this.#focusTool(this.attached('toolTitle').textContent)
  }

  showForm(): void {
    this._switchView(views.tool)
    this.attached('toolTitle').focus({ preventScroll: true })
  }

  showRun(run: ToolRun): void {
    this.#runs.add(run)
    this.attached('runsNode').prepend(run.domNode)
    this.#showMessages()
  }

  #showMessages(): void {
    this._switchView(views.messages)
    this.attached('messagePanel').focus({ preventScroll: true })
  }

  #open(setting: ToolSetting): void {
    this._setIconAndLink(setting)
    this.showForm()
    void this._switchToAnalysisTool(setting)
  }

  _setIconAndLink(setting: ToolSetting): void {
    const header = this.attached('inputHeader')
    this.attached<HTMLImageElement>('smallIcon').src = this.folderUrl + setting.icon
    this.attached('toolTitle').textContent = stripHTML(setting.toolLabel)
    header.querySelector('.help-icon')?.remove()
    if (!setting.showHelp) return
    header.append(this.#createHelpLink(setting))
    utils.initHelpLinks(header, true, { helpFileName: helpFileOf(setting) })
  }

  /** Loads a tool's form. If the user opens another tool in the meantime, only that one is shown. */
  _switchToAnalysisTool(setting: ToolSetting): Promise<void> {
    const container = this.attached('toolCtr')
    this.#closeTool()
    this.#untouchedTool = setting
    return this.load(
      () => Promise.all([registry.load(setting.controlID), this._getLayerObjects()]),
      ([Tool, layers]) => {
        const options = this.#optionsFor(setting, layers)
        const control = new (Tool as new (options: AnalysisToolOptions) => ToolForm)(options)
        control._setTitleAttr(stripHTML(setting.toolLabel))
        this.#run = new ToolRun(this, setting, control)
        control.placeAt(container, 'only').startup()
      },
      container,
    )
  }

  #optionsFor(setting: ToolSetting, layers: MapLayer[]): AnalysisToolOptions {
    const { analysisLayer, requiredParam, optionalParams = [], title, controlID } = setting
    const isSingleTenant = !portalUrlUtils.isOnline(this._getPortalUrl())
    const { showCredits, showHelp, showChooseExtent, returnFeatureCollection } = setting
    const params = [requiredParam ?? [], optionalParams].flat()
    return {
      map: this.map,
      portalUrl: this.userPortalUrl,
      isSingleTenant,
      showCredits,
      showHelp,
      showChooseExtent,
      returnFeatureCollection,
      showSelectFolder: 'returnFeatureCollection' in setting ? !returnFeatureCollection : true,
      showReadyToUseLayers: !isSingleTenant && setting.showReadyToUseLayers,
      disableRunAnalysis: setting.disableRunAnalysis === true,
      ...(['findNearest', 'summarizeNearby', 'enrichLayer'].includes(title) && {
        enableTravelModes: this.privilegeUtil.hasPrivileges(['networkanalysis']),
      }),
      ...(analysisLayer && {
        showSelectAnalysisLayer: true,
        [`${analysisLayer.name}s`]: this._prepareLayers(layers, analysisLayer),
      }),
      ...this._prepareLayerParams(layers, params),
      ...(/DeriveNewLocations|FindExistingLocations|FindSimilarLocations/.test(controlID) && {
        primaryActionButttonClass: 'corvaneAnalysisSubmitButton',
      }),
    }
  }

  _prepareLayerParams(layers: MapLayer[], params: LayerParameter[]): Record<string, unknown> {
    const entries = params.map((param) => {
      const suitable = this._prepareLayers(layers, param)
      return [param.name, param.isArray ? suitable : (suitable[0] ?? null)]
    })
    return Object.fromEntries(entries)
  }

  /** The layers that a parameter accepts. Image layers and group layers have no records, so they never fit. */
  _prepareLayers(layers: MapLayer[], { geomTypes }: LayerParameter): MapLayer[] {
    return layers.filter((layer) => layer.geometryType && fits(layer, geomTypes))
  }

  /** All layers of the map, of any kind. */
  async _getLayerObjects(): Promise<MapLayer[]> {
    const result = await layerUtil.getLayerObjects(this.map)
    // Marks the layers that may be extracted.
    toolValidate.extractAvailable(result, this.privilegeUtil)
    return result.layerInfos.flatMap(({ layerObject, title }) => {
      const layer = layerObject as MapLayer & { name?: string }
      if ('empty' in layer) return []
      layer.name ||= title
      return [layer]
    })
  }

  // Closing tools

  /** Stops drawing, so that clicks on the map work normally again. */
  _deactiveDrawTool(): void {
    this.#run?.control.stopDrawing?.()
  }

  #closeTool(): void {
    this.stopLoading(this.attached('toolCtr'))
    this.#run?.control.clear?.()
    this.#run?.closeForm()
    this.#run = null
  }

  /** Discards the user's privileges, tools, and running jobs. */
  #forgetUser(): void {
    // Late responses about the previous user now have no effect.
    this.privilegeUtil = new PrivilegeUtil(null)
    this.#pendingCheck = undefined
    this.stopLoading(this.attached('toolsView'))
    this.stopLoading(this.attached('toolsSection'))
    this.#closeAll()
    this.attached('toolsTbody').replaceChildren()
    this._switchView(views.tools)
  }

  #closeAll(): void {
    this.#closeTool()
    for (const run of this.#runs) run.destroy()
    this.#runs.clear()
  }
}

/** Combines a configured entry with the definition of its tool. Null if there is no such tool, or no form for it. */
function settingOf(entry: ToolEntry): ToolSetting | null {
  const definition = toolSettings.findToolSetting(entry.name)
  if (!definition) return null
  const toolLabel = entry.toolLabel || toolTexts[definition.title] || ''
  const setting = { ...definition, ...entry, toolLabel }
  return hasForm(setting) ? setting : null
}

function helpFileOf({ controlID }: ToolSetting): string {
  return controlID.split('/').at(-1)!
}
