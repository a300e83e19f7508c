import { unreadable } from 'corvane/io/answer'
import readDescription from 'corvane/readDescription'
import portalUrlUtils from 'kesto/portalUrlUtils'
import portalUtils from 'kesto/portalUtils'

export interface PrintServiceDescription {
  executionType?: string
  parameters?: { name: string; choiceList?: string[]; defaultValue?: string }[]
}

/** Milliseconds that a service has to describe itself. */
const patience = 60_000

const printServices = {
  /** The address of the service that the portal offers, if it has one. */
  async offeredBy(portalUrl = ''): Promise<string | undefined> {
    const { helperServices } = await portalUtils.getPortalSelfInfo(portalUrl)
    return helperServices?.['printTask']?.url || undefined
  },

  /** Whether it is the portal's own print tool, which has neither layouts nor formats to choose from. */
  isPortalTool(url: string, portalUrl = ''): boolean {
    const address = portalUrlUtils.setHttpProtocol(url)
    return address === portalUrlUtils.getNewPrintUrl(portalUrl) || address.endsWith('sharing/tools/newPrint')
  },

  /** What a service says of its task; an answer without parameters describes none. */
  async describe(url: string, signal?: AbortSignal): Promise<PrintServiceDescription> {
    const description = await printServices.ask<PrintServiceDescription | null>(url, signal)
    if (!Array.isArray(description?.parameters)) throw new Error(unreadable)
    return description
  },

  /** What a service answers without being given anything. */
  ask<T>(url: string, signal?: AbortSignal): Promise<T> {
    return readDescription<T>(url, { signal, timeout: patience })
  },
}

export default printServices
