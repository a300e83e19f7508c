import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type FeatureLayer from '../../../layers/FeatureLayer'
import type EditorSettings from '../EditorSettings'
import type ToolBase from '../tools/ToolBase'

export interface ToolbarOptions {
  settings: EditorSettings
  class?: string
}

/** A row of tools, one of which may be active. */
export default class ToolbarBase extends Control {
  readonly settings: EditorSettings
  /** The tools by key, in the order in which they are shown. */
  _tools: Record<string, ToolBase> = {}
  _activeTool: ToolBase | null = null
  #isEnabled = true

  constructor({ settings, class: baseClass }: ToolbarOptions, node?: HTMLElement | string | null) {
    super({ template: '<div role="toolbar"></div>', baseClass }, node)
    this.settings = settings
  }

  activate(_layer?: FeatureLayer): void {
    this.#isEnabled = true
  }

  deactivate(): void {
    this.#isEnabled = false
    this._activeTool = null
    for (const tool of Object.values(this._tools)) tool.deactivate()
  }

  isEnabled(): boolean {
    return this.#isEnabled
  }

  /** With `isToggled`, a tool that is already active is closed. */
  _activateTool(key: string, isToggled = false): void {
    const { _activeTool: active } = this
    const tool = this._tools[key]!
    active?.deactivate()
    this._activeTool = isToggled && active === tool ? null : tool
    this._activeTool?.activate()
  }

  protected addTool(key: string, tool: ToolBase): void {
    this._tools[key] = this.own(tool)
    tool.placeAt(this)
  }

  protected addSeparator(): void {
    this.domNode.append(make('span', 'separator', { role: 'separator' }))
  }
}
