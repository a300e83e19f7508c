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
  mainRow: HTMLElement
  checkBox: CheckBox
  panel: SingleToolSetting
  optionsRow: HTMLElement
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
      .map((tool) => this.#createRow(tool))
    this.attached('tbody').append(...this.#rows.flatMap(({ mainRow, optionsRow }) => [mainRow, optionsRow]))
    this.listen(document, 'click', ({ target }) => {
      this.#collapseAll(this.#rows.find(({ optionsRow }) => optionsRow.contains(target as Node)))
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
    this.#updateCount()
  }

  override getConfig(): AnalysisConfig {
    const selected = this.#rows.filter(({ checkBox }) => checkBox.getValue())
    const entries = selected.map(({ tool, panel, entry }) => {
      const { toolLabel: _oldLabel, ...options } = entry ?? {}
      return { ...options, name: toolSettings.getToolName(tool)!, ...panel.getConfig() }
    })
    const order = toolSettings.getAllSettings().map((tool) => toolSettings.getToolName(tool))
    const analysisTools = [...entries, ...this.#hiddenEntries].sort(
      (a, b) => order.indexOf(a.name) - order.indexOf(b.name),
    )
    return { ...this.config, analysisTools }
  }

  /** The configured entries of tools that this page can't show. They are saved unchanged. */
  get #hiddenEntries(): ToolEntry[] {
    return (this.config.analysisTools ?? []).filter(({ name }) => {
      const tool = toolSettings.findToolSetting(name)
      return !!tool && !hasForm(tool)
    })
  }

  #createRow(tool: ToolDefinition): ToolRow {
    const { nls, appConfig } = this
    const toolTexts = analysisTexts.analysisTools as unknown as Record<string, string>
    const title = toolTexts[tool.title] ?? ''
    const usage = tool.usage ? toolTexts[tool.usage] : nls.chooseBestFacilities
    const name = stripHTML(title)
    const createCell = (className: string, ...content: (Node | string)[]) => {
      const td = make('td', className)
      td.append(...content)
      return td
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
    const mainRow = make('tr', 'tools-table-tr')
    mainRow.append(
      createCell('checkbox-td', checkBox.domNode),
      createCell('img-td', make('img', '', { src: `${this.widgetFolder}${tool.imgDisplay}`, alt: '' })),
      createCell('name-td', name),
      createCell('usage-td', stripHTML(usage)),
      createCell('setting-td', button),
    )
    const panel = this.own(new SingleToolSetting({ toolLabel: title, rowData: tool, nls, appConfig }))
    const optionsRow = make('tr', 'setting', { hidden: true })
    optionsRow.append(Object.assign(createCell('', panel.domNode), { colSpan: 5 }))
    const row = { tool, mainRow, checkBox, panel, optionsRow, button }
    mainRow.onclick = (event) => {
      event.stopPropagation()
      this.#collapseAll(row)
      if (button.contains(event.target as Node)) this.#setCollapsed(row, !optionsRow.hidden)
      else {
        // A click on the check box has already toggled it.
        const isOnBox = checkBox.domNode.contains(event.target as Node)
        this.#select(row, isOnBox ? checkBox.getValue() : !checkBox.getValue())
        this.#updateCount()
      }
    }
    return row
  }

  private get widgetFolder(): string {
    return this.folderUrl.replace(/setting\/$/, '')
  }

  #setCollapsed({ optionsRow, button }: ToolRow, isCollapsed: boolean): void {
    optionsRow.hidden = isCollapsed
    button.ariaExpanded = String(!isCollapsed)
  }

  #collapseAll(except?: ToolRow): void {
    for (const row of this.#rows) if (row !== except) this.#setCollapsed(row, true)
  }

  #select({ mainRow, checkBox }: ToolRow, isSelected: boolean): void {
    mainRow.classList.toggle('selected', isSelected)
    checkBox.setValue(isSelected)
  }

  #selectAll(isSelected: boolean): void {
    for (const row of this.#rows) this.#select(row, isSelected)
    this.#updateCount()
  }

  #updateCount(): void {
    const count = this.#rows.filter(({ checkBox }) => checkBox.getValue()).length
    const total = this.#rows.length
    const isRtl = document.documentElement.dir === 'rtl'
    this.attached('infoText').textContent = isRtl ? `${total}/${count}` : `${count}/${total}`
    const { checkAllBtn } = this
    if (checkAllBtn.getValue() === (count === total)) return
    // Don't call `onChange`, because the user didn't click the check box.
    const { onChange } = checkAllBtn
    checkAllBtn.onChange = null
    checkAllBtn.setValue(count === total)
    checkAllBtn.onChange = onChange
  }
}
