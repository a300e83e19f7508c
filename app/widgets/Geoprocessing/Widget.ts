/*
 * Takes a task from a form to results on the map. Startup prepares the geoprocessor, the tabs and
 * the inputs; executing then collects a value from each input's editor and sends them all under
 * one TaskRun. A synchronous task answers with its results, while a job reports statuses first and
 * has its results fetched one by one afterwards. Results of both kinds are rendered through
 * `#showResult`. `#run` identifies the current run, and `resultNodes` records what was added to
 * the output section, so that the next run can clear it.
 */
import { abortable } from 'corvane/deferredUtils'
import ImageParameters from 'corvane/layers/ImageParameters'
import goTo from 'corvane/map/goTo'
import jsapi from 'corvane/nls/jsapi'
import type FeatureSet from 'corvane/tasks/FeatureSet'
import Geoprocessor from 'corvane/tasks/Geoprocessor'
import GPMessage from 'corvane/tasks/GPMessage'
import JobInfo from 'corvane/tasks/JobInfo'
import type ParameterValue from 'corvane/tasks/ParameterValue'
import BaseWidget from 'kesto/BaseWidget'
import LoadingIndicator from 'kesto/controls/LoadingIndicator'
import Message from 'kesto/controls/Message'
import TabContainer from 'kesto/controls/TabContainer'
import setAriaDisabled from 'kesto/utils/setAriaDisabled'
import { sanitizeHTML } from 'toolkit/html'
import { loadingTexts } from 'toolkit/Loading'
import { typedUrl } from 'toolkit/links'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import type BaseEditor from './BaseEditor'
import editorManager from './editorManager'
import type GPWidgetConfig from './GPWidgetConfig'
import type { GPParamConfig } from './GPWidgetConfig'
import isDrawnByService from './isDrawnByService'
import type texts from './nls/strings.json'
import OutputNode from './OutputNode'
import readableName from './readableName'
import resultRendererManager, { type ResultImageLayer } from './resultRendererManager'
import TaskRun, { type TaskResult } from './TaskRun'
import utils, { followRedirect } from './utils'

/**
 * The element of one input. It carries its parameter and editor as properties, so that values can
 * be collected by walking `inputNodes` alone.
 */
interface InputNode extends HTMLElement {
  param: GPParamConfig
  inputEditor: BaseEditor
}

/** Runs one task of a geoprocessing service. Shows a form for its inputs, its messages, and its results on the map. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-geoprocessing'

  /**
   * `declare` states the type without creating a field. A real field could reset a value that the
   * base constructor has already set.
   */
  declare config: GPWidgetConfig
  override name = 'Geoprocessing'
  /**
   * Assigned in `startup`, and only if there is a task URL. Until then, this and the next two
   * fields are undefined despite their types.
   */
  gp!: Geoprocessor
  tab!: TabContainer
  loading!: LoadingIndicator
  inputNodes: InputNode[] = []
  drawTools: BaseEditor[] = []
  /** Results, and the task's messages. */
  resultNodes: (OutputNode | HTMLElement)[] = []
  /** Results that the service draws. */
  resultLayers: ResultImageLayer[] = []
  uniqueID = ''
  #exeNode = this.attached('exeNode')
  #infoNode = this.attached('infoNode')
  #infoTextNode = this.attached('infoTextNode')
  #cancelNode = this.attached('cancelNode')
  /**
   * Null when nothing is running. Code that resumes after waiting compares this with the run it
   * started with, because another run may have taken its place.
   */
  #run: TaskRun | null = null

  override startup(): void {
    super.startup()
    const { config, nls, map } = this
    this.attached('toolNode').hidden = !config.taskUrl
    this.attached('errorNode').hidden = !!config.taskUrl
    // Without a task URL there is no form, so `gp`, `tab` and `loading` stay unset and no click
    // handlers are attached.
    if (!config.taskUrl) return
    resultRendererManager.setMap(map)
    resultRendererManager.setNls(nls)
    this.gp = new Geoprocessor(config.taskUrl)
    this.gp.setOutSpatialReference(map.spatialReference)
    // A delay of 0 counts as not configured and leaves the geoprocessor's own setting alone.
    if (config.updateDelay) this.gp.setUpdateDelay(config.updateDelay)
    const tabs = [
      { title: nls.input, content: this.attached('inputPaneNode') },
      { title: nls.output, content: this.attached('outputPaneNode') },
    ]
    this.tab = this.own(new TabContainer({ tabs, selected: nls.input })).placeAt(this.attached('toolNode'))
    this.tab.startup()
    this.loading = this.own(new LoadingIndicator({ hidden: true }, this.attached('loadingNode')))
    const href = typedUrl(config.helpUrl)
    if (href) Object.assign(this.attached('helpLinkNode'), { href, hidden: false })
    this.listen(this.#exeNode, 'click', () => this._onExecuteClick())
    this.listen(this.#cancelNode, 'click', () => this.cancelGP())
    // Replaces each slash and dot, so `widgets/a.1` becomes `widgets_a_1`. The editors, the
    // renderers and the image layers' IDs use this form.
    this.uniqueID = this.id.replace(/[/.]/g, '_')
    // Nothing can be run until the inputs have been created.
    setAriaDisabled(this.#exeNode, true)
    // Has to come last. If the server information is already configured, the inputs are created
    // during this call, which needs `uniqueID` and enables the execute button again. Disabling the
    // button after that would leave it disabled.
    this.#loadInputs()
  }

  override onDeActive(): void {
    for (const editor of this.drawTools) editor.deactivate?.()
  }

  override destroy(): void {
    // Lets a submitted job continue on the service. The abort also rejects what `executeGP` is
    // waiting for, but its catch block runs only after this method has returned, and checks
    // `destroyed` before touching the display.
    this.#run?.stopWaiting()
    this._clearLastResult()
    super.destroy()
  }

  // Inputs

  /** Creates the inputs. They depend on what the service supports, so its description has to load first. */
  #loadInputs(): void {
    const { config } = this
    const { taskUrl } = config
    const container = this.attached('inputSectionNode')
    // With known server information no request is needed, and the inputs exist as soon as this
    // method returns. Otherwise they appear when the description arrives.
    if (config.serverInfo) this._createInputNodes()
    else
      void this.load(
        (signal) => utils.getServiceDescription(taskUrl!, signal),
        ({ serverInfo }) => {
          // Stored before the inputs are created, because each editor is given this same
          // configuration object.
          config.serverInfo = serverInfo
          this._createInputNodes()
        },
        container,
      )
  }

  _createInputNodes(): void {
    editorManager.setMap(this.map)
    editorManager.setNls(this.nls)
    for (const param of this.config.inputParams ?? []) this.inputNodes.push(this._createInputNode(param))
    // Reached only after every input has been created. If creating one throws, the execute button
    // stays disabled.
    setAriaDisabled(this.#exeNode, false)
  }

  _createInputNode(param: GPParamConfig): InputNode {
    const { config, appConfig, uniqueID: uid } = this
    const editor = editorManager.createEditor(param, 'input', 'widget', { uid, config, appConfig })
    if (editor.editorName === 'SelectFeatureSetFromDraw') this.drawTools.push(editor)
    // A hidden input still gets an editor, because its value is collected and sent like the
    // others. Inputs are hidden only by an explicit false, whereas outputs are shown only by an
    // explicit true.
    const node = make('div', 'input-node', { hidden: param.visible === false })
    const label = make('div', 'input-label', { title: param.tooltip || param.label || '' })
    label.append(showMarkup(make('span', 'label-text'), param.label))
    if (param.required) label.append(make('span', 'label-star', { textContent: '*' }))
    const container = make('div', 'editor-container')
    node.append(label, container)
    this.attached('inputSectionNode').append(node)
    this.own(editor).placeAt(container).startup()
    return Object.assign(node, { param, inputEditor: editor })
  }

  // Running the task

  _onExecuteClick(): void {
    // An element that is merely marked as disabled for assistive technology still receives clicks,
    // so its state is checked here.
    if (!this.#exeNode.classList.contains('kesto-state-disabled')) void this.executeGP()
  }

  async executeGP(): Promise<void> {
    // An earlier run is abandoned, not canceled: its job may go on, but its results are no longer
    // awaited.
    this.#run?.stopWaiting()
    this._clearLastResult()
    // Replaced in the same turn as the abort above. The earlier run's catch block runs later,
    // finds a different run here and leaves the new run's progress alone.
    const run = (this.#run = new TaskRun(this.gp))
    this.#showProgress(loadingTexts.loading)
    try {
      // Null means that an input was missing or invalid. Nothing is sent then, and the form
      // becomes usable again.
      const values = await run.waitFor(this._getInputValues(run.signal))
      if (values) await this.#send(run, values)
      else this.#hideProgress()
    } catch (error) {
      // The display now belongs to another run or is gone, so this run's failure must not change
      // it.
      if (this.#run !== run || this.destroyed) return
      // Canceling also arrives here as a rejection. The signal tells it apart from a real failure,
      // whatever the error looks like.
      if (run.signal.aborted) this.onJonCancel()
      else this.onError({ error: error as Error })
    }
    if (this.#run === run) this.#run = null
  }

  async #send(run: TaskRun, values: Record<string, unknown>): Promise<void> {
    const { nls, config, tab } = this
    this.#showProgress(nls.executing)
    // Read before the tab changes, since that could move the focus. The cancel button can take the
    // focus because `#showProgress` has already made it visible.
    const hadFocus = document.activeElement === this.#exeNode
    tab.selectTab(nls.output)
    if (hadFocus) this.#cancelNode.focus()
    // Must succeed before any values are sent. A rejection ends the run through the catch block in
    // `executeGP`.
    await run.waitFor(followRedirect(config.taskUrl!, run.signal))
    if (config.isSynchronous) this.onExecuteComplete(await run.execute(values))
    else {
      const onStatus = (jobInfo: JobInfo) => this.onStatusUpdate({ jobInfo })
      // `submitJob` resolves for failed and canceled jobs too, so `onJobComplete` has to look at
      // the status.
      this.onJobComplete({ jobInfo: await run.submitJob(values, onStatus) })
    }
  }

  /** Returns the values by parameter name. If any are missing or invalid, reports the first one and returns null. */
  async _getInputValues(signal: AbortSignal): Promise<Record<string, unknown> | null> {
    const { inputNodes, nls } = this
    // Waits for every editor even if one fails. The problem reported is therefore the first in the
    // form's order, not the first to occur. The results keep that order, so an index fits both
    // lists.
    const results = await Promise.allSettled(
      inputNodes.map(({ inputEditor }) => inputEditor.getGPValue(signal)),
    )
    // After a cancellation, editors may have rejected just because of the abort. Throwing makes
    // `executeGP` report a canceled run instead of an invalid input.
    signal.throwIfAborted()
    const values: Record<string, unknown> = {}
    for (const [index, { param }] of inputNodes.entries()) {
      const result = results[index]!
      const label = param.label || param.name
      // The loose comparison covers null and undefined only, so 0, false and an empty string
      // satisfy a required input. An optional input without a value is still included.
      if (result.status === 'fulfilled' && !(param.required && result.value == null)) {
        values[param.name] = result.value
        continue
      }
      const error = result.status === 'rejected' ? (result.reason as Error) : null
      const problem = error ? `${label}: ${error.message}` : `${label} ${nls.requiredInfo}`
      // An aborted editor gets no message, but the run still ends without sending anything.
      if (error?.name !== 'AbortError') new Message({ text: problem })
      return null
    }
    return values
  }

  /** Stops the task on the service, too, instead of only ignoring its results. */
  async cancelGP(): Promise<void> {
    const run = this.#run
    if (!run || this.#cancelNode.classList.contains('kesto-state-disabled')) return
    // Prevents a second request while the first is pending.
    setAriaDisabled(this.#cancelNode, true)
    try {
      // Success needs no code here: `cancel` ends by aborting the run, and the catch block in
      // `executeGP` then updates the display.
      await run.cancel()
    } catch (error) {
      // The run ended or was replaced while the request was pending, so its failure no longer
      // matters. Otherwise the button is enabled again for another attempt.
      if (this.#run !== run) return
      new Message({ text: (error as Error).message })
      setAriaDisabled(this.#cancelNode, false)
    }
  }

  #showProgress(text: string, messages: GPMessage[] = []): void {
    // Enables the button only when it is about to appear. Later status updates find it visible,
    // and so don't enable it again while a cancellation is pending.
    if (this.#cancelNode.hidden) setAriaDisabled(this.#cancelNode, false)
    setAriaDisabled(this.#exeNode, true)
    this.loading.show()
    this.#infoNode.hidden = this.#cancelNode.hidden = false
    this.#showText(text)
    // Append only new messages, so that screen readers don't repeat the others.
    const list = this.attached('messagesNode')
    // Relies on `messages` holding all messages so far, in order. With 3 items listed and 5
    // messages given, the last 2 are appended; without messages, nothing is.
    list.append(...messages.slice(list.childElementCount).map(createMessageItem))
    this.#infoNode.scrollTop = this.#infoNode.scrollHeight
  }

  /** Hides the progress, and allows another run. The text, if there is one, stays until then. */
  #hideProgress(text = '', isFailure = false): void {
    // Read before anything is hidden, because a hidden element can't keep the focus.
    const hadFocus = this.#infoNode.contains(document.activeElement)
    this.loading.hide()
    this.#cancelNode.hidden = true
    this.#infoNode.hidden = !text
    this.#showText(text, isFailure)
    // The number of items decides which messages `#showProgress` appends, so the next run has to
    // start with an empty list.
    this.attached('messagesNode').replaceChildren()
    setAriaDisabled(this.#exeNode, false)
    if (hadFocus) this.attached('outputSectionNode').focus()
  }

  #showText(text: string, isFailure = false): void {
    const node = this.#infoTextNode
    // Compares with the sanitized text, which is what the node would contain. A repeated status
    // thus leaves the node untouched.
    if (node.innerHTML !== sanitizeHTML(text)) showMarkup(node, text)
    node.classList.toggle('kesto-state-error-text', isFailure)
  }

  onStatusUpdate({ jobInfo }: { jobInfo: JobInfo }): void {
    const { jobStatus, messages } = jobInfo
    // Success is left to `onJobComplete`, which hides the progress.
    if (jobStatus !== JobInfo.STATUS_SUCCEEDED) this.#showProgress(readableName(jobStatus), messages)
  }

  onJonCancel(): void {
    this.#hideProgress(this.nls.canceled)
  }

  onError({ error }: { error: Error }): void {
    this.#hideProgress(error.message, true)
  }

  // Results

  onExecuteComplete({ results, messages }: TaskResult): void {
    this.#hideProgress()
    this.#warn(messages)
    const supported = results.filter((result) => result !== null)
    let isShown = false
    // Follows the configured outputs instead of the response, so the configuration decides the
    // order, and results without a visible output are not listed.
    for (const param of this.#visibleOutputs) {
      const result = supported.find(({ paramName }) => paramName === param.name)
      if (!result) continue
      // Each renderer is told to keep the view, because the map moves once for all features after
      // the loop.
      this.#showResult(this._addOutputNode(param), result, true)
      isShown = true
    }
    if (isShown) this.#zoomToResults(supported)
  }

  onJobComplete({ jobInfo }: { jobInfo: JobInfo }): void {
    const { jobStatus, jobId, messages } = jobInfo
    if (jobStatus === JobInfo.STATUS_SUCCEEDED) {
      this.#hideProgress()
      this.#warn(messages)
      this.#fetchResults(jobId)
      return
    }
    const isCanceled = jobStatus === JobInfo.STATUS_CANCELLED || jobStatus === JobInfo.STATUS_CANCELLING
    this.#hideProgress(isCanceled ? this.nls.canceled : '')
    // A job can end without any message. Its status then becomes the message, so that the output
    // isn't left blank.
    this._addMessages(messages.length ? messages : [new GPMessage({ description: readableName(jobStatus) })])
  }

  /** After a successful run, only warnings and errors are worth showing. */
  #warn(messages: GPMessage[]): void {
    const warnings = messages.filter(isWarning)
    if (warnings.length) this._addMessages(warnings)
  }

  get #visibleOutputs(): GPParamConfig[] {
    return (this.config.outputParams ?? []).filter(({ visible }) => visible === true)
  }

  /** Lists all results at once, and fills in each one when it arrives. */
  #fetchResults(jobId: string): void {
    const { config, map, gp } = this
    const usesMapServer = isDrawnByService(config)
    const parameters = new ImageParameters({ imageSpatialReference: map.spatialReference })
    for (const param of this.#visibleOutputs) {
      const { name, dataType } = param
      // Added before its result is requested, so the order on the page doesn't depend on which
      // result arrives first.
      const node = this._addOutputNode(param)
      // Even with a map server, other types are fetched as data. A GPString, for example, takes
      // the second branch.
      if (usesMapServer && (dataType === 'GPFeatureRecordSetLayer' || dataType === 'GPRasterDataLayer')) {
        this.#showImageLayer(node, gp.getResultImageLayer(jobId, name, parameters))
      } else {
        node.loadResult(
          (signal) => abortable(gp.getResultData(jobId, name), signal),
          // A result of an unknown type is null.
          (result) => (result ? this.#showResult(node, result) : node.destroy()),
        )
      }
    }
  }

  _addOutputNode(param: GPParamConfig): OutputNode {
    const node = new OutputNode(param).placeAt(this.attached('outputSectionNode'))
    this.resultNodes.push(node)
    return node
  }

  #showResult(node: OutputNode, value: ParameterValue | ResultImageLayer, keepsView = false): void {
    // While the widget is closed, results are still rendered, but the map must not move.
    const isClosed = this.state === 'closed'
    const options = { uid: this.uniqueID, config: this.config, keepsView: keepsView || isClosed }
    try {
      node.show(resultRendererManager.createResultRenderer(node.param, value, options))
    } catch (error) {
      console.error(error)
      // Replaces just the one result that couldn't be rendered, so that the callers' loops go on
      // with the remaining outputs.
      node.show(resultRendererManager.createResultRenderer('error', null, options))
    }
    const { value: result } = value as { value?: Partial<FeatureSet> | null }
    if (result?.exceededTransferLimit) node.addNote(jsapi.layers.partOfResult)
  }

  #showImageLayer(node: OutputNode, layer: ResultImageLayer): void {
    const { uniqueID } = this
    const { name, label } = node.param
    // Set before the renderer receives the layer. With the unique ID `w_1` and a parameter named
    // `hole`, the layer's ID is `w_1hole`.
    Object.assign(layer, {
      _pfb_type: 'OrluneDynamicMapServiceLayer',
      id: uniqueID + name,
      title: label || name,
    })
    this.#showResult(node, layer)
    this.resultLayers.push(layer)
  }

  #zoomToResults(results: ParameterValue[]): void {
    if (this.state === 'closed') return
    // Tables, texts and null values contribute no features, so the list can be empty.
    const features = results.flatMap(({ dataType, value }) =>
      dataType === 'GPFeatureRecordSetLayer' ? ((value as FeatureSet | null)?.features ?? []) : [],
    )
    goTo(this.map, features, { expand: 1.4 }).catch((error) => console.error(error))
  }

  _addMessages(messages: GPMessage[]): void {
    const list = make('ul', 'output-node messages')
    list.append(...messages.map(createMessageItem))
    this.attached('outputSectionNode').append(list)
    this.resultNodes.push(list)
  }

  _clearLastResult(): void {
    // `splice(0)` empties the list while returning its content, so a later call, such as the one
    // from `destroy`, doesn't handle the same nodes again.
    for (const node of this.resultNodes.splice(0)) {
      // An OutputNode owns its renderer and has to be destroyed as a control. Message lists are
      // plain elements.
      if (node instanceof OutputNode) node.destroy()
      else node.remove()
    }
    this.resultLayers = []
  }
}

function createMessageItem(message: GPMessage): HTMLElement {
  const line = showMarkup(make('li', 'error-message'), message.description)
  // Every item has the same base class. This one sets apart those that are neither warnings nor
  // errors.
  line.classList.toggle('quiet', !isWarning(message))
  return line
}

function isWarning({ type }: GPMessage): boolean {
  return type === GPMessage.TYPE_WARNING || type === GPMessage.TYPE_ERROR
}
