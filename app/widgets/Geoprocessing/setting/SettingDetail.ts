import BaseWidgetSetting, { type SettingOptions } from 'kesto/BaseWidgetSetting'
import type { Direction } from '../editorManager'
import type GPWidgetConfig from '../GPWidgetConfig'
import type { GPParamConfig } from '../GPWidgetConfig'
import LayerOrder from './LayerOrder'
import type texts from './nls/strings.json'
import Options from './Options'
import ParamNodeList from './ParamNodeList'
import ParamSetting from './ParamSetting'

/** All settings of a task: a list of its parameters, with the settings of the selected one next to it. */
export default class SettingDetail extends BaseWidgetSetting<typeof texts> {
  static override baseClass = 'kesto-widget-setting-gp-detail'
  static override templateString = `
<div>
  <div class="nav" data-attach-point="navPaneNode">
    <details data-attach-point="inputNode"><summary>\${nls.input}</summary></details>
    <details data-attach-point="outputNode"><summary>\${nls.output}</summary></details>
    <button type="button" class="link" data-attach-point="layerOrderNode">\${nls.layerOrder}</button>
    <button type="button" class="link" data-attach-point="optionsNode">\${nls.options}</button>
  </div>
  <div class="pane" hidden data-attach-point="settingPaneNode"></div>
</div>`

  /** The views modify this object, too. */
  declare config: GPWidgetConfig
  paramSetting: ParamSetting
  layerOrder: LayerOrder
  options: Options
  lists!: Record<Direction, ParamNodeList>

  constructor(options: SettingOptions) {
    super(options)
    const { nls, map } = this
    this.paramSetting = this.own(new ParamSetting({ nls, map }))
    this.layerOrder = this.own(new LayerOrder(nls))
    this.options = this.own(new Options({ nls }))
    for (const view of this.#views) view.placeAt(this.attached('settingPaneNode')).startup()
    for (const name of ['layerOrder', 'options'] as const)
      this.listen(this.attached(`${name}Node`), 'click', () => this.#accept() && this.#showView(name))
    // On phones, the settings are below the parameters.
    this.listen(this.attached('navPaneNode'), 'click', ({ target }) => {
      if ((target as Element).closest('.param, .link'))
        this.attached('settingPaneNode').scrollIntoView({ block: 'nearest' })
    })
  }

  get #views(): (ParamSetting | LayerOrder | Options)[] {
    return [this.paramSetting, this.layerOrder, this.options]
  }

  override setConfig(config: GPWidgetConfig): void {
    this.config = config
    const { inputParams, outputParams } = config
    this.lists = {
      input: this.#createList(inputParams ?? [], 'input'),
      output: this.#createList(outputParams ?? [], 'output'),
    }
    const { input, output } = this.lists
    this.attached<HTMLDetailsElement>('inputNode').open = input.getSize() > 0
    this.attached<HTMLDetailsElement>('outputNode').open = input.getSize() === 0
    this.layerOrder.setConfig(config)
    this.options.setConfig(config)
    this.paramSetting.setConfig(config)
    const first = [input, output].find((list) => list.getSize() > 0)
    first?.selectDefault()
  }

  override getConfig(): GPWidgetConfig | false {
    const { config, lists } = this
    if (!this.#accept()) return false
    config.inputParams = lists.input.getConfig()
    config.outputParams = lists.output.getConfig()
    return config
  }

  /** Stores the values of all views. If one is invalid, shows it again and returns false. */
  #accept(): boolean {
    if (!this.paramSetting.acceptValue()) {
      this.#showParam(this.paramSetting.param!)
      return false
    }
    this.layerOrder.acceptValue()
    this.options.acceptValue()
    return true
  }

  #createList(params: GPParamConfig[], direction: Direction): ParamNodeList {
    const list = this.own(new ParamNodeList({ params, direction, nls: this.nls }))
    list.placeAt(this.attached(`${direction}Node`))
    list.on('select-param', (param) => {
      if (!this.#accept()) return
      this.paramSetting.setParam(param, direction)
      this.#showParam(param)
    })
    return list
  }

  #showParam(param: GPParamConfig): void {
    this.#show(this.paramSetting)
    for (const list of Object.values(this.lists)) list.mark(param)
  }

  #showView(name: 'layerOrder' | 'options'): void {
    // The settings in other views determine which layers there are.
    if (name === 'layerOrder') this.layerOrder.setConfig(this.config)
    this.#show(this[name])
    this.attached(`${name}Node`).ariaCurrent = 'true'
  }

  #show(view: ParamSetting | LayerOrder | Options): void {
    for (const list of Object.values(this.lists)) list.clearSelection()
    for (const name of ['layerOrderNode', 'optionsNode']) this.attached(name).ariaCurrent = null
    this.attached('settingPaneNode').hidden = false
    for (const other of this.#views) other.domNode.hidden = other !== view
  }
}
