import BaseWidget from 'kesto/BaseWidget'
import type texts from './nls/strings.json'
import Print from './Print'
import type { PrintConfig } from './PrintConfig'
import printServices from './printServices'

/** Prints the map with a print service, as a sheet or an image. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-print'

  declare config: PrintConfig
  /** Null until the service is known. */
  print: Print | null = null

  override startup(): void {
    super.startup()
    this._initPrinter()
  }

  override onClose(): void {
    this.print?.closeSettings()
  }

  override onSignIn(credential: { userId?: string } | undefined): void {
    this.print?.updateAuthor(credential?.userId)
  }

  _initPrinter(): void {
    const findService = async (signal: AbortSignal) => {
      const printTaskURL = await this._getPrintTaskURL(this.appConfig.portalUrl)
      return { printTaskURL, async: await this.isAsync(printTaskURL, signal) }
    }
    const container = this.attached('printNode')
    void this.load(
      findService,
      (service) => {
        const { map, appConfig, config, nls, folderUrl } = this
        this.print = this.own(new Print({ map, appConfig, ...config, ...service, nls, folderUrl }))
        this.print.placeAt(container).startup()
      },
      container,
    )
  }

  async _getPrintTaskURL(portalUrl?: string): Promise<string> {
    const url = this.config.serviceURL || (await printServices.findPortalService(portalUrl))
    if (!url) throw new Error(this.nls.noService)
    return url
  }

  /** Whether the service prints asynchronously. */
  async isAsync(url: string, signal?: AbortSignal): Promise<boolean> {
    if (printServices.isPortalTool(url, this.appConfig.portalUrl)) return false
    const { executionType } = await printServices.describe(url, signal)
    return executionType === 'corvaneExecutionTypeAsynchronous'
  }
}
