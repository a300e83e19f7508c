import readDescription from 'corvane/readDescription'
import { removeSuffixSlashes } from './utils/texts'

/** The REST description of a folder, a service or one of its layers. */
export interface RestInfo {
  name?: string
  type?: string
  geometryType?: string
  capabilities?: string
  [key: string]: unknown
}

/** An entry in the tree of a services directory. */
export interface ServiceBrowserItem {
  name: string
  type: string
  url: string
  definition: RestInfo
}

/** Descriptions by URL, shared by all rules of the page. */
const restInfos: Record<string, RestInfo> = {}

/**
 * Defines what the browser of a services directory shows at a URL and below it. Options replace members of the rule.
 */
export default class ServiceBrowserRule {
  leafTypes: string[] = []
  /** As they appear in URLs, such as "MapServer". */
  serviceTypes: string[] = []
  _restInfoCache = restInfos

  constructor(options: Partial<ServiceBrowserRule> = {}) {
    Object.assign(this, options)
    if (!Array.isArray(this.leafTypes)) this.leafTypes = []
    if (!Array.isArray(this.serviceTypes)) this.serviceTypes = []
  }

  getItem(url: string): Promise<ServiceBrowserItem | null> {
    return this.defaultGetItem(url)
  }

  getSubItemUrls(url: string): Promise<string[]> {
    return this.defaultGetSubItemUrls(url)
  }

  /** The name of a file in `css/images`, or an empty string for no icon. */
  getIconImageName(_item: ServiceBrowserItem, _isOpen?: boolean): string {
    return ''
  }

  async defaultGetItem(url: string): Promise<ServiceBrowserItem | null> {
    const cleanUrl = removeSuffixSlashes(url)
    if (!this.isUrlEndWithServiceType(cleanUrl)) return null
    try {
      const definition = await this.getRestInfo(cleanUrl)
      return { ...this.readNames(cleanUrl), url: cleanUrl, definition }
    } catch (error) {
      console.error(error)
      throw { errorCode: 'NETWORK_ERROR', error }
    }
  }

  /** A service's name and type, which may be in upper or lower case in the URL. */
  readNames(url: string): Pick<ServiceBrowserItem, 'name' | 'type'> {
    const [name = '', urlType = ''] = url.split('/').slice(-2)
    const type = this.serviceTypes.find((supported) => isSameText(supported, urlType)) ?? urlType
    return { name, type }
  }

  async defaultGetSubItemUrls(_url: string): Promise<string[]> {
    return []
  }

  /**
   * Reads a description. For a secured service, the user's token is used if there is one. Otherwise, the request fails:
   * users who only browse a directory aren't asked to sign in.
   */
  async getRestInfo(url: string): Promise<RestInfo> {
    const cleanUrl = removeSuffixSlashes(url)
    const cached = this._restInfoCache[cleanUrl]
    if (cached) return cached
    const info = await readDescription<RestInfo>(cleanUrl, { timeout: 20_000, disableIdentityLookup: true })
    this._restInfoCache[cleanUrl] = info
    return info
  }

  isServiceTypeSupported(type: string): boolean {
    return this.serviceTypes.some((supported) => isSameText(supported, type))
  }

  isUrlEndWithServiceType(url: string): boolean {
    return this.serviceTypes.some((type) => isSameText(`/${type}`, url.slice(-type.length - 1)))
  }

  isUrlContainsServiceType(url: string): boolean {
    return this.serviceTypes.some((type) => url.toLowerCase().includes(`/${type.toLowerCase()}`))
  }
}

function isSameText(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase()
}
