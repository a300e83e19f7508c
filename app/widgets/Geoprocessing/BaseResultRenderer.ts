import type CorvaneMap from 'corvane/map'
import offerExport from 'kesto/export/offerExport'
import type { DataSourceOptions } from 'kesto/exportUtils'
import Control, { type ControlParts } from 'toolkit/Control'
import type GPWidgetConfig from './GPWidgetConfig'
import type { GPParamConfig } from './GPWidgetConfig'
import type texts from './nls/strings.json'

/** What the manager passes to a new renderer. */
export interface RendererArguments {
  /** "error" stands for a result that couldn't be shown. */
  param: GPParamConfig | 'error'
  widgetUID: string
  map: CorvaneMap
  nls: typeof texts
  config: GPWidgetConfig
  /** Don't zoom to the result. If there are several, the caller zooms to all of them. */
  keepsView?: boolean
}

/** Shows one result of the task. Destroying it also removes what it added to the map. */
export default class BaseResultRenderer extends Control {
  declare param: GPParamConfig
  declare widgetUID: string
  declare map: CorvaneMap
  declare nls: typeof texts
  declare config: GPWidgetConfig

  constructor(args: RendererArguments, { baseClass = '', texts, ...parts }: ControlParts = {}) {
    super({
      ...parts,
      texts: { nls: args.nls, ...texts },
      baseClass: `kesto-gp-resultrenderer-base ${baseClass}`,
    })
    const { param, widgetUID, map, nls, config } = args
    Object.assign(this, { param, widgetUID, map, nls, config })
  }

  /** Makes a button export a result, if the configuration allows it. */
  protected offerExport(button: HTMLElement, source: DataSourceOptions): void {
    if (!this.config.showExportButton) return
    button.hidden = false
    offerExport(this, button, source)
  }
}
