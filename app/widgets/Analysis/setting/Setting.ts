import analysisTexts from 'corvane/nls/analysis'
import BaseWidgetSetting from 'kesto/BaseWidgetSetting'
import CheckBox from 'kesto/controls/CheckBox'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import type AnalysisConfig from '../AnalysisConfig'
import type { ToolEntry } from '../AnalysisConfig'
import toolSettings, { hasForm, type ToolDefinition } from '../toolSettings'
import type texts from './nls/strings.json'
import SingleToolSetting from './SingleToolSetting'

interface ToolRow {
  tool: ToolDefinition
  line: HTMLElement
  checkBox: CheckBox
  panel: SingleToolSetting
  optionsLine: HTMLElement
  button: HTMLElement
  /** The configured entry, including options that this page doesn't show. */
  entry?: ToolEntry
}

/** Sets which tools the widget offers, with their names and options. */
export default class Setting extends BaseWidgetSetting<typeof texts> {
  static override baseClass = 'kesto-widget-analysis-setting'

  declare config: AnalysisConfig
  checkAllBtn!: CheckBox
  #rows: ToolRow[] = []

  override postCreate(): void {
    super.postCreate()
    this.checkAllBtn = this.checkBox('checkAllNode', 'selectAll', {
      onChange: (checked) => this.#selectAll(checked),
    })
    this.#rows = toolSettings
      .getAllSettings()
      .filter(hasForm)
      .map((tool) => this.#rowFor(tool))
    this.attached('tbody').append(...this.#rows.flatMap(({ line, optionsLine }) => [line, optionsLine]))
    this.listen(document, 'click', ({ target }) => {
      this.#foldAll(this.#rows.find(({ optionsLine }) => optionsLine.contains(target as Node)))
    })
    this.setConfig(this.config ?? {})
  }

  /** Selects the configured tools. Tools that are already selected stay selected. */
  override setConfig(config: AnalysisConfig): void {
    this.config = config
    for (const entry of config.analysisTools ?? []) {
      const row = this.#rows.find(({ tool }) => toolSettings.getToolName(tool) === entry.name)
      if (!row) continue
      this.#select(row, true)
      row.entry = entry
      row.panel.setConfig(entry)
    }
    this.#count()
  }

  override getConfig(): AnalysisConfig {
    const chosen = this.#rows.filter(({ checkBox }) => checkBox.getValue())
    const entries = chosen.map(({ tool, panel, entry }) => {
      const { toolLabel: _former, ...kept } = entry ?? {}
      return { ...kept, name: toolSettings.getToolName(tool)!, ...panel.getConfig() }
    })
    const order = toolSettings.getAllSettings().map((tool) => toolSettings.getToolName(tool))
    const analysisTools = [...entries, ...this.#hidden].sort(
      (a, b) => order.indexOf(a.name) - order.indexOf(b.name),
    )
    return { ...this.config, analysisTools }
  }

  /** The configured entries of tools that this page can't show. They are saved unchanged. */
  get #hidden(): ToolEntry[] {
    return (this.config.analysisTools ?? []).filter(({ name }) => {
      const tool = toolSettings.findToolSetting(name)
      return !!tool && !hasForm(tool)
    })
  }

  #rowFor(tool: ToolDefinition): ToolRow {
    const { nls, appConfig } = this
    const tools = analysisTexts.analysisTools as unknown as Record<string, string>
    const title = tools[tool.title] ?? ''
    const usage = tool.usage ? tools[tool.usage] : nls.chooseBestFacilities
    const name = stripHTML(title)
    const cell = (className: string, ...content: (Node | string)[]) => {
      const made = make('td', className)
      made.append(...content)
      return made
    }
    const checkBox = this.own(new CheckBox())
    checkBox.boxNode.title = checkBox.boxNode.ariaLabel = name
    const label = `${nls.toolSetting}: ${name}`
    const button = make('button', 'setting-icon', {
      type: 'button',
      title: nls.toolSetting,
      ariaLabel: label,
      ariaExpanded: 'false',
    })
    const line = make('tr', 'tools-table-tr')
    line.append(
      cell('checkbox-td', checkBox.domNode),
      cell('img-td', make('img', '', { src: `${this.widgetFolder}${tool.imgDisplay}`, alt: '' })),
      cell('name-td', name),
      cell('usage-td', stripHTML(usage)),
      cell('setting-td', button),
    )
    const panel = this.own(new SingleToolSetting({ toolLabel: title, rowData: tool, nls, appConfig }))
    const optionsLine = make('tr', 'setting', { hidden: true })
    optionsLine.append(Object.assign(cell('', panel.domNode), { colSpan: 5 }))
    const row = { tool, line, checkBox, panel, optionsLine, button }
    line.onclick = (event) => {
      event.stopPropagation()
      this.#foldAll(row)
      if (button.contains(event.target as Node)) this.#fold(row, !optionsLine.hidden)
      else {
        // A click on the check box has already toggled it.
        const isOnBox = checkBox.domNode.contains(event.target as Node)
        this.#select(row, isOnBox ? checkBox.getValue() : !checkBox.getValue())
        this.#count()
      }
    }
    return row
  }

  private get widgetFolder(): string {
    return this.folderUrl.replace(/setting\/$/, '')
  }

  #fold({ optionsLine, button }: ToolRow, isFolded: boolean): void {
    optionsLine.hidden = isFolded
    button.ariaExpanded = String(!isFolded)
  }

  #foldAll(except?: ToolRow): void {
    for (const row of this.#rows) if (row !== except) this.#fold(row, true)
  }

  #select({ line, checkBox }: ToolRow, isSelected: boolean): void {
    line.classList.toggle('selected', isSelected)
    checkBox.setValue(isSelected)
  }

  #selectAll(isSelected: boolean): void {
    for (const row of this.#rows) this.#select(row, isSelected)
    this.#count()
  }

  #count(): void {
    const count = this.#rows.filter(({ checkBox }) => checkBox.getValue()).length
    const all = this.#rows.length
    const isMirrored = document.documentElement.dir === 'rtl'
    this.attached('infoText').textContent = isMirrored ? `${all}/${count}` : `${count}/${all}`
    const { checkAllBtn } = this
    if (checkAllBtn.getValue() === (count === all)) return
    // Don't call `onChange`, because the user didn't click the check box.
    const { onChange } = checkAllBtn
    checkAllBtn.onChange = null
    checkAllBtn.setValue(count === all)
    checkAllBtn.onChange = onChange
  }
}
