import '../../css/AnalysisTool.css'
import { substitute } from '../../lang'
import type FeatureLayer from '../../layers/FeatureLayer'
import type CorvaneMap from '../../map'
import analysis from '../../nls/analysis'
import AnalysisJob, { type JobEvents } from './AnalysisJob'
import type DrawButton from './DrawButton'
import CheckboxField from './fields/CheckboxField'
import type Field from './fields/Field'
import LayerField, { type LayerOptions } from './fields/LayerField'
import ResultField from './fields/ResultField'
import UnitField from './fields/UnitField'
import PortalControl from './PortalControl'
import shapeOf, { type Shape } from './shapeOf'
import type { BrowseDialog } from './shared/addBrowseAnalysisDialog'
import type ToolControl from './shared/ToolControl'
import type { PortalSelf } from './shared/ToolControl'
import utils from './utils'

const texts = analysis.analysisTools.form

export interface AnalysisToolOptions {
  map: CorvaneMap
  /** By default, our own portal. */
  portalUrl?: string
  /** Whether to return results as features, instead of saving them in the portal. */
  returnFeatureCollection?: boolean
  showSelectFolder?: boolean
  showCredits?: boolean
  showHelp?: boolean
  /** Offers to limit the analysis to what the map shows. */
  showChooseExtent?: boolean
  showReadyToUseLayers?: boolean
  isSingleTenant?: boolean
  disableRunAnalysis?: boolean
  /** Whether the user may use travel modes. */
  enableTravelModes?: boolean
  /** The style class of the button that runs the tool. */
  primaryActionButttonClass?: string
  /** The layers that the user can select from, in options such as `inputLayers`. */
  [layers: string]: unknown
}

interface Events extends JobEvents {
  start: object
  /** The parameters as they are sent. */
  'job-submit': { OutputName?: string; [parameter: string]: unknown }
  'drawtool-activate': object
  'drawtool-deactivate': object
  'travelmodes-added': object
  'add-ready-to-use-layer': object
}

type BrowseEvent = Parameters<NonNullable<ToolControl['_handleBrowseItemsSelect']>>[0]

interface LayerSource {
  /** The option with the layers to select from. By default, its name is the parameter's name with an "s" at the end. */
  from?: string
  shape?: Shape
  rule?: () => string
}

/** At a scale of 1:1, with 96 pixels per inch. */
const pixelsPerKilometer = (96 / 0.0254) * 1000

const template = `
<div class="corvaneAnalysis">
  <form novalidate data-attach-point="form">
    <p class="problem" role="status" data-attach-point="lacking"></p>
    <div class="fields" data-attach-point="fields"></div>
    <div class="fields" data-attach-point="ending"></div>
    <p class="credits" data-attach-point="credits"></p>
    <p class="problem" role="alert" data-attach-point="failure"></p>
    <div class="buttons"><button type="submit" class="toolkit-btn" data-attach-point="runButton">\${run}</button></div>
  </form>
</div>`

/**
 * A tool of the portal's analysis service as a form. A tool declares its fields in their order, each with the
 * parameter that it sets:
 *
 *     input = this.addLayerField('inputLayer', texts.input)
 *     keepsEmpty = this.add('keepEmpty', new CheckboxField(texts.keepsEmpty, true))
 */
export default abstract class AnalysisTool extends PortalControl<Events> {
  /** The task's name at the service. */
  protected abstract readonly task: string
  /** The name of results, in which parameters such as `${inputLayer}` stand for the names of layers. */
  protected abstract readonly resultTitle: string

  readonly map: CorvaneMap
  readonly isSingleTenant: boolean
  readonly enableTravelModes: boolean

  #fields = new Map<string, Field>()
  #resultField: ResultField | null = null
  #extentCheckbox = this.own(new CheckboxField(texts.useExtent))
  #runButton = this.attached<HTMLButtonElement>('runButton')
  #activeDrawButton: DrawButton | null = null
  #job: AnalysisJob | null = null

  constructor(
    protected readonly options: AnalysisToolOptions,
    node?: HTMLElement | string | null,
  ) {
    super({ template, texts }, node, options.portalUrl)
    this.map = options.map
    this.isSingleTenant = options.isSingleTenant ?? false
    this.enableTravelModes = options.enableTravelModes ?? true
    this.#runButton.classList.add(options.primaryActionButttonClass ?? 'corvaneAnalysisSubmitButton')
    if (options.disableRunAnalysis) {
      this.#runButton.disabled = true
      this.#showError(texts.runOff)
    }
    const commonFields = this.attached('ending')
    if (!options.returnFeatureCollection)
      this.#resultField = this.own(new ResultField(options.showSelectFolder ?? true)).placeAt(commonFields)
    this.#extentCheckbox.isShown = !!options.showChooseExtent
    this.#extentCheckbox.placeAt(commonFields)
    this.#extentCheckbox.on('change', () => this.#updateForm())
    if (options.showHelp) {
      this.#resultField?.addHelpLink('outputName')
      this.#extentCheckbox.addHelpLink('context')
    }
    this.listen(this.attached('form'), 'submit', (event) => {
      event.preventDefault()
      void this.run()
    })
    this.signInPromise.catch(({ message }: Error) => this.#showError(message))
  }

  override startup(): void {
    super.startup()
    if (this.options.showHelp) utils.initHelpLinks(this.domNode)
    const selects = this.#layerFields.map(({ select }) => select)
    utils.addReadyToUseLayerOption(this, selects).catch((error) => console.warn(error))
    this.#updateForm()
  }

  // For subclasses

  /** Adds a field below the others. `rule` can return an additional error message for its value. */
  protected add<T extends Field>(parameter: string, field: T, rule?: () => string): T {
    this.#fields.set(parameter, this.own(field))
    if (rule) field.rule = rule
    if (this.options.showHelp && !(field instanceof UnitField)) field.addHelpLink(parameter)
    field.placeAt(this.attached('fields'))
    field.on('change', () => this.#updateForm())
    return field
  }

  /** Adds a field to select a layer. Its default is a layer that no other field has selected. */
  protected addLayerField(
    parameter: string,
    label: string,
    { from = `${parameter}s`, shape, rule, ...options }: LayerOptions & LayerSource = {},
  ): LayerField {
    const layers = this.getLayers(from, shape)
    const selectedLayers = this.#selectedLayers
    const startsEmpty = options.isOptional || options.drawType
    const value =
      options.value ?? (startsEmpty ? undefined : layers.find((layer) => !selectedLayers.includes(layer)))
    return this.add(parameter, new LayerField(label, layers, this, { ...options, value }), rule)
  }

  protected getLayers(option: string, shape?: Shape): FeatureLayer[] {
    const layers = (this.options[option] ?? []) as FeatureLayer[]
    return shape ? layers.filter((layer) => shapeOf(layer) === shape) : layers
  }

  /** A round number of kilometers that is visible at the map's current scale. */
  protected get visibleDistance(): number {
    const { map } = this
    const distance = (map.width * map.getScale()) / pixelsPerKilometer / 50
    const power = 10 ** Math.floor(Math.log10(distance))
    return map.loaded ? [5, 2, 1].find((factor) => factor * power <= distance)! * power : 1
  }

  /** Whether the analysis is limited to what the map shows. */
  protected get isLimitedToView(): boolean {
    return this.#extentCheckbox.isShown && this.#extentCheckbox.value
  }

  /** Called at the start and after each change, to show only the fields that apply. */
  protected updateFields(): void {}

  // For the tool's owner

  /** The name of the tool's help page. */
  get helpFileName(): string {
    return this.task
  }

  _setTitleAttr(title: string): void {
    this.attached('form').ariaLabel = title
  }

  get(name: string): unknown {
    if (name === 'helperServices') return this.portalSelf?.helperServices
    return name in this ? this[name as keyof this] : this.options[name]
  }

  set(name: string, value: unknown): void {
    if (name === 'disableRunAnalysis') this.#runButton.disabled = !!value
    else if (name === 'title') this._setTitleAttr(String(value))
  }

  /** Stops drawing, so that clicks on the map work as usual again. */
  stopDrawing(): void {
    this.#activeDrawButton?.deactivate()
  }

  /** Shows or hides what was drawn for the tool on the map. The fields keep their values. */
  showGraphics(areShown: boolean): void {
    for (const graphic of [...this.#fields.values()].flatMap(({ graphics }) => graphics))
      areShown ? graphic.show() : graphic.hide()
  }

  /** Removes from the map what was drawn for the tool. */
  clear(): void {
    this.stopDrawing()
    for (const field of this.#fields.values()) field.clear()
  }

  /** Cancels the running job. Rejects if the service can't be reached. */
  async cancel(): Promise<void> {
    await this.#job?.cancel()
  }

  /** Submits the form as a job if all fields are valid. The job continues when the form is closed. */
  async run(): Promise<void> {
    if (this.#runButton.disabled || !this.#reportValidity()) return
    this.#runButton.disabled = true
    this.stopDrawing()
    this.emit('start', {})
    try {
      const { helperServices } = await this.signInPromise
      const url = helperServices?.['analysis']?.url
      if (!url) throw new Error(texts.noService)
      const parameters = this.#getParameters()
      this.#job = new AnalysisJob(`${url}/${this.task}`, (type, event) => {
        if (type === 'job-fail') this.#showError((event as JobEvents['job-fail']).message)
        this.emit(type, ...([event] as never))
      })
      this.emit('job-submit', parameters)
      await this.#job.run(parameters)
    } catch (error) {
      const { message } = error as Error
      this.#showError(message)
      this.emit('job-fail', { type: 'warning', message })
    } finally {
      this.#job = null
      this.#runButton.disabled = false
      void this.#resultField?.proposeNextName()
    }
  }

  // For the fields

  /** Only one button can be active at a time. */
  beginDrawing(button: DrawButton): void {
    if (this.#activeDrawButton !== button) this.#activeDrawButton?.deactivate()
    this.#activeDrawButton = button
  }

  _browsedlg?: BrowseDialog

  async _handleBrowseItemsSelect({ selection, layersSelect }: BrowseEvent): Promise<void> {
    const field = this.#layerFields.find(({ select }) => select === layersSelect)
    if (selection)
      await field?.selectPortalItem(selection).catch(({ message }: Error) => this.#showError(message))
  }

  protected override handleSignIn({ user, availableCredits: credits }: PortalSelf): void {
    if (!this.options.disableRunAnalysis) this.#showError('')
    if (this.options.showCredits)
      this.attached('credits').textContent =
        credits === undefined ? texts.noCredits : substitute({ credits }, texts.credits)
    // If the folders can't be loaded, results go to the root folder.
    if (user)
      this.#resultField
        ?.loadFolders({ portalUrl: this.portalUrl, ...user })
        .catch((error) => console.warn(error))
    this.#updateForm()
  }

  get #layerFields(): LayerField[] {
    return [...this.#fields.values()].filter((field) => field instanceof LayerField)
  }

  get #selectedLayers(): FeatureLayer[] {
    return this.#layerFields.flatMap(({ layer }) => layer ?? [])
  }

  #updateForm(): void {
    // Fields report their first values before all of them have been created.
    if (!this.started || this.destroyed) return
    this.updateFields()
    this.attached('lacking').textContent = this.#describeMissingLayers()
    const names = [...this.#fields].map(([parameter, { title }]) => [parameter, title])
    void this.#resultField?.proposeName(substitute(Object.fromEntries(names), this.resultTitle))
  }

  /** Says which layers the map lacks for this tool. Empty if there are enough. */
  #describeMissingLayers(): string {
    const { options, task: toolName } = this
    const lists = Object.values(options).filter(Array.isArray) as FeatureLayer[][]
    // Selected layers may come from the portal.
    const featureLayers = [...new Set([...lists.flat(), ...this.#selectedLayers])]
    const { validationMessage } = utils.isValidAnalysisLayer({
      toolName,
      featureLayers,
      analysisLayer: this.#layerFields[0]?.layer,
      showReadyToUseLayers: options.showReadyToUseLayers,
    })
    return validationMessage
  }

  /** Whether the form is valid. If not, shows the errors and focuses the first wrong field. */
  #reportValidity(): boolean {
    const fields = [...this.#fields.values(), ...(this.#resultField ? [this.#resultField] : [])]
    const invalidFields = fields.filter((field) => !field.reportValidity())
    invalidFields[0]?.focus()
    const message = this.#describeMissingLayers()
    this.#showError(message)
    return !invalidFields.length && !message
  }

  #getParameters(): Record<string, unknown> {
    const { map } = this
    const visibleFields = [...this.#fields].filter(([, field]) => field.isShown)
    const parts = visibleFields.map(([name, field]) => field.getParameters(name))
    const extent = this.isLimitedToView ? map.extent.toJson() : undefined
    const context = JSON.stringify({ extent, outSR: map.spatialReference.toJson() })
    const all = { ...Object.assign({}, ...parts), context, OutputName: this.#resultField?.read() }
    return Object.fromEntries(Object.entries(all).filter(([, value]) => value !== undefined))
  }

  #showError(message: string): void {
    this.attached('failure').textContent = message
  }
}
