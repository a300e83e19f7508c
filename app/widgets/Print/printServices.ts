import { unreadableMessage } from 'corvane/io/readResponse'
import readDescription from 'corvane/readDescription'
import portalUrlUtils from 'kesto/portalUrlUtils'
import portalUtils from 'kesto/portalUtils'

export interface PrintServiceDescription {
  executionType?: string
  parameters?: { name: string; choiceList?: string[]; defaultValue?: string }[]
}

/** Milliseconds to wait for a service's description. */
const descriptionTimeout = 60_000

const printServices = {
  /** The URL of the portal's print service, if it has one. */
  async findPortalService(portalUrl = ''): Promise<string | undefined> {
    const { helperServices } = await portalUtils.getPortalSelfInfo(portalUrl)
    return helperServices?.['printTask']?.url || undefined
  },

  /** Whether this is the portal's own print tool, which has no layouts or formats to select. */
  isPortalTool(url: string, portalUrl = ''): boolean {
    const normalizedUrl = portalUrlUtils.setHttpProtocol(url)
    return (
      normalizedUrl === portalUrlUtils.getNewPrintUrl(portalUrl) ||
      normalizedUrl.endsWith('sharing/tools/newPrint')
    )
  },

  /** Requests the description of a service's task. A response without parameters is an error. */
  async describe(url: string, signal?: AbortSignal): Promise<PrintServiceDescription> {
    const description = await printServices.request<PrintServiceDescription | null>(url, signal)
    if (!Array.isArray(description?.parameters)) throw new Error(unreadableMessage)
    return description
  },

  /** Sends a request without parameters. */
  request<T>(url: string, signal?: AbortSignal): Promise<T> {
    return readDescription<T>(url, { signal, timeout: descriptionTimeout })
  },
}

export default printServices
