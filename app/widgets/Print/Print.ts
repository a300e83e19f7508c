import type Layer from 'corvane/layers/layer'
import type CorvaneMap from 'corvane/map'
import PrintParameters from 'corvane/tasks/PrintParameters'
import PrintTask, { type LegendEntry, type PrintedLayer } from 'corvane/tasks/PrintTask'
import PrintTemplate from 'corvane/tasks/PrintTemplate'
import type { LiveAppConfig } from 'kesto/AppConfig'
import TooltipDialog from 'kesto/controls/TooltipDialog'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import Control from 'toolkit/Control'
import { stripHTML } from 'toolkit/html'
import ValidationTextBox from 'toolkit/ValidationTextBox'
import type texts from './nls/strings.json'
import template from './Print.html?raw'
import type { PrintConfig } from './PrintConfig'
import PrintResult from './PrintResult'
import PrintSettings, { groundScaleOf, type LayoutParts } from './PrintSettings'
import printServices, { type PrintServiceDescription } from './printServices'

export interface PrintOptions extends PrintConfig {
  map: CorvaneMap
  appConfig: LiveAppConfig
  printTaskURL: string
  /** Whether the service prints asynchronously. */
  async?: boolean
  nls: typeof texts
  /** The URL of the widget's folder, which has the icons. */
  folderUrl: string
}

interface TemplateInfo {
  layoutTemplate: string
  layoutOptions?: LayoutParts
}

const allParts = { hasTitleText: true, hasAuthorText: true, hasCopyrightText: true, hasLegend: true }

/** The form with the print settings, and the list of prints. */
export default class Print extends Control {
  printTask: PrintTask
  printparams = new PrintParameters()
  layerInfosObj: LayerInfos | null = null
  /** The service's description of its layouts, or null if it has none. */
  templateInfos: TemplateInfo[] | null = null
  _currentTemplateInfo: Pick<TemplateInfo, 'layoutOptions'> | null = null
  /** The number of the next print. */
  count = 1
  title: ValidationTextBox
  layout = this.attached<HTMLSelectElement>('layout')
  format = this.attached<HTMLSelectElement>('format')
  settings: PrintSettings
  #options: PrintOptions
  #dialog: TooltipDialog
  #results: PrintResult[] = []
  #printButton = this.attached<HTMLButtonElement>('printButton')
  /** The author that was filled in automatically. If the field has another one, the user has typed it. */
  #prefilledAuthor: string

  constructor(options: PrintOptions) {
    super({ template, texts: options })
    this.#options = options
    const { map, appConfig, nls, printTaskURL, async, defaultTitle, defaultAuthor } = options
    this.printTask = new PrintTask(printTaskURL, { async })
    this.printTask.layerTransforms.push((layers) => this._excludeInvalidLegend(layers))
    Object.assign(this.printparams, { map, outSpatialReference: map.spatialReference })

    this.settings = this.own(new PrintSettings(options))
    this.#dialog = this.own(new TooltipDialog({ content: this.settings, label: nls.settings }))
    this.title = this.own(
      new ValidationTextBox(
        {
          label: nls.title,
          required: true,
          trim: true,
          invalidMessage: nls.titleNeeded,
          value: stripHTML(defaultTitle || appConfig.title),
        },
        this.attached('title'),
      ),
    )
    this.settings.author.value = this.#prefilledAuthor = stripHTML(defaultAuthor)
    this.settings.copyright.value = stripHTML(options.defaultCopyright)

    const settingsButton = this.attached('settingsButton')
    this.listen(settingsButton, 'click', () => this.#dialog.toggle(settingsButton))
    this.listen(this.layout, 'change', () => this.onLayoutChange(this.layout.value))
    this.listen(this.attached('clearButton'), 'click', () => this.clearResults())
    this.listen(this.attached('formNode'), 'submit', (event) => {
      event.preventDefault()
      this.print()
    })
    this.own({ remove: () => this.clearResults() })
    void this.load(
      (signal) => this.readService(signal),
      (description) => this._handlePrintInfo(description),
      this.attached('choicesNode'),
    )
  }

  closeSettings(): void {
    this.#dialog.close()
  }

  /** Adopts the name of the user who has signed in, unless another author was entered. */
  updateAuthor(name: string | undefined): void {
    const { author } = this.settings
    if (name && author.value === this.#prefilledAuthor) author.value = this.#prefilledAuthor = name
  }

  // The service's choices

  /** Returns null for the portal's own tool, which has no description. */
  private async readService(signal: AbortSignal): Promise<PrintServiceDescription | null> {
    const { map, printTaskURL, appConfig } = this.#options
    this.#printButton.disabled = true
    try {
      this.layerInfosObj = await LayerInfos.getInstance(map, map.itemInfo)
      if (printServices.isPortalTool(printTaskURL, appConfig.portalUrl)) return null
      const templates = this.readTemplates(signal)
      const description = await printServices.describe(printTaskURL, signal)
      this.templateInfos = await templates
      return description
    } finally {
      if (!signal.aborted) this.#printButton.disabled = false
    }
  }

  /** Never rejects. Without a description, every layout except "MAP_ONLY" gets all texts and the legend. */
  private async readTemplates(signal: AbortSignal): Promise<TemplateInfo[] | null> {
    const { printTaskURL } = this.#options
    const serviceUrl = /^.*?\/GPServer(?=\/|$)/i.exec(printTaskURL)?.[0]
    const isUtility = /Utilities\/PrintingTools\/GPServer/i.test(printTaskURL)
    const taskName = `Get Layout Templates Info${isUtility ? ' Task' : ''}`
    try {
      if (!serviceUrl) throw new Error('The URL contains no GPServer.')
      const { results } = await printServices.request<{ results?: { paramName: string; value: unknown }[] }>(
        `${serviceUrl}/${encodeURIComponent(taskName)}/execute`,
        signal,
      )
      const value = results?.find(({ paramName }) => paramName === 'Output_JSON')?.value
      if (!Array.isArray(value)) throw new Error('The response has no Output_JSON.')
      return value
    } catch (error) {
      if (!signal.aborted) console.warn('Get Layout Templates Info Error', error)
      return null
    }
  }

  _handlePrintInfo(description: PrintServiceDescription | null): void {
    for (const name of ['layoutRow', 'formatRow', 'settingsButton']) this.attached(name).hidden = !description
    if (!description) return
    const { defaultLayout, defaultFormat } = this.#options
    const fillList = (list: HTMLSelectElement, name: string, label: string, preferred?: string) => {
      const parameter = description.parameters?.find((entry) => entry.name === name)
      if (!parameter) {
        console.warn(`print service parameters name for ${label} must be "${name}"`)
        return false
      }
      const { choiceList, defaultValue } = parameter
      const choices = [...(choiceList ?? [])].sort()
      // Set the values, too, because browsers that translate the page change the texts.
      list.replaceChildren(...choices.map((choice) => new Option(choice, choice)))
      list.value =
        [preferred, defaultValue].find((value) => value && choices.includes(value)) ?? choices[0] ?? ''
      return true
    }
    if (!fillList(this.layout, 'Layout_Template', 'templates', defaultLayout)) return
    this.onLayoutChange(this.layout.value)
    fillList(this.format, 'Format', 'format', defaultFormat)
  }

  onLayoutChange(name: string): void {
    const templateInfo = this.templateInfos?.find(({ layoutTemplate }) => layoutTemplate === name)
    this._currentTemplateInfo = templateInfo ?? { layoutOptions: name === 'MAP_ONLY' ? {} : allParts }
    const { layoutOptions = {} } = this._currentTemplateInfo
    this.attached('titleRow').hidden = !layoutOptions.hasTitleText
    this.settings.showFields(layoutOptions)
  }

  // Printing

  print(): void {
    if (!this.validateFields()) return
    const { printparams, format, layout, title, count } = this
    const template = this.createTemplate()
    Object.assign(printparams, { template, extraParameters: { printFlag: true } })
    const { folderUrl, nls } = this.#options
    const result = new PrintResult({
      count: String(count),
      icon: `${folderUrl}images/${template.format === 'PDF' ? 'pdf' : 'image'}.png`,
      docName: title.value || template.layout,
      title: [format.value, layout.value].filter(Boolean).join(', '),
      fileHandle: this.printTask.execute(printparams),
      nls,
    })
    this.#results.push(result)
    result.placeAt(this.attached('resultsNode')).startup()
    this.attached('clearNode').hidden = false
    this.count++
    result.domNode.scrollIntoView({ block: 'nearest' })
  }

  clearResults(): void {
    const clearNode = this.attached('clearNode')
    if (clearNode.contains(document.activeElement)) this.#printButton.focus()
    for (const result of this.#results.splice(0)) result.destroy()
    clearNode.hidden = true
    this.count = 1
  }

  /** Checks the fields. If one is invalid, focuses it and shows why. */
  private validateFields(): boolean {
    const isTitleMissing = !this.attached('titleRow').hidden && !this.title.isValid()
    const invalidField = isTitleMissing ? this.title : this.settings.invalidField
    if (!invalidField) return true
    const settingsButton = this.attached('settingsButton')
    if (invalidField !== this.title && !this.#dialog.isOpen) this.#dialog.open(settingsButton)
    invalidField.reportValidity()
    invalidField.focus()
    return false
  }

  private createTemplate(): PrintTemplate {
    const { title, layout, format, settings } = this
    const { author, copyright, legend, preserveScale, forcedScale, customTexts } = settings
    const parts = this._currentTemplateInfo?.layoutOptions ?? {}
    const { map } = this.#options
    const template = new PrintTemplate()
    template.format = format.value || template.format
    template.layout = layout.value || template.layout
    template.preserveScale = preserveScale !== 'false'
    // Services use the projection's scale, which in Web Mercator is true only at the equator.
    if (preserveScale === 'force')
      template.outScale = (forcedScale.getValue()! * map.getScale()) / groundScaleOf(map)
    template.label = title.value
    const [width, height, dpi] = [settings.width, settings.height, settings.dpi].map((box) => box.getValue()!)
    template.exportOptions = { width: width!, height: height!, dpi: dpi! }
    template.layoutOptions = {
      titleText: parts.hasTitleText ? title.value : '',
      authorText: parts.hasAuthorText ? author.value.trim() : '',
      copyrightText: parts.hasCopyrightText ? copyright.value.trim() || this._getMapAttribution() : '',
      legendLayers: parts.hasLegend && legend.checked ? null : [],
      customTextElements: customTexts,
    }
    return template
  }

  _getMapAttribution(): string {
    return this.#options.map.attribution?.domNode.textContent ?? ''
  }

  /**
   * Excludes layers that the web map's legend excludes, graphics layers, and those whose symbols vary with the data.
   */
  _excludeInvalidLegend(layers: PrintedLayer[]): PrintedLayer[] {
    const { printTask, layerInfosObj: model } = this
    if (!printTask.allLayerslegend || !model) return layers
    const isInLegend = (id: string) => !!model.getLayerInfoById(id)?.getShowLegendOfWebmap()
    printTask.allLayerslegend = printTask.allLayerslegend
      .filter(({ id }) => canShowLegend(this.#options.map.getLayer(id)) && isInLegend(id))
      .map(
        ({ id, subLayerIds }): LegendEntry => ({
          id,
          ...(subLayerIds && { subLayerIds: subLayerIds.filter((sub) => isInLegend(`${id}_${sub}`)) }),
        }),
      )
    return layers
  }
}

function canShowLegend(
  layer: (Layer & { renderer?: { hasVisualVariables?(): boolean } | null }) | undefined,
) {
  return (
    !!layer &&
    layer.declaredClass !== 'corvane.layers.GraphicsLayer' &&
    !layer.renderer?.hasVisualVariables?.()
  )
}
