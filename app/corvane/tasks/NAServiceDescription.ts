import { locale } from 'toolkit/i18n'
import request from '../request'
import type { UrlParts } from '../urlUtils'
import Task from './Task'
import type TravelMode from './TravelMode'

export interface NetworkAttribute {
  name: string
  /** "corvaneNAUTCost" is for attributes that add up along the route. */
  usageType: string
  units?: string
  trafficSupport?: string
}

/** The description of a network layer. */
export interface ServiceDescription {
  currentVersion?: number
  networkDataset?: { networkAttributes: NetworkAttribute[]; [key: string]: unknown }
  serviceLimits?: { Route_MaxStops?: number; [key: string]: unknown }
  impedance?: string
  trafficSupport?: string
  supportedTravelModes: TravelMode[]
  /** The `id` or `itemId` of a supported travel mode. */
  defaultTravelMode?: string | null
  [key: string]: unknown
}

type TravelModes = Pick<ServiceDescription, 'supportedTravelModes' | 'defaultTravelMode'>

/** The first server version whose layers list their travel modes. */
const minTravelModeVersion = 10.4

/** The base class of all tasks on a network layer, which reads the layer's description. */
export default class NAServiceDescription extends Task {
  override readonly declaredClass: string = 'corvane.tasks._NAServiceDescription'
  /** `orig` is the path of the layer, and `path` that of the operation below it. */
  declare _url: UrlParts & { orig?: string }

  /**
   * The layer's description with the available travel modes. They come from the routing utilities service if one is
   * given, else from the service itself, or else from the portal that the server belongs to.
   */
  async getServiceDescription(
    travelModesServiceUrl?: string | null,
    doNotFetchTravelModes?: boolean | null,
  ): Promise<ServiceDescription> {
    const layerUrl = this._url.orig
    if (!layerUrl) throw new Error('NA Task has no URL specified.')
    const description = await requestJson<ServiceDescription>(layerUrl, this._url.query)
    const serviceModes = (description.supportedTravelModes ?? []).map((mode) =>
      mode.id ? mode : { ...mode, id: mode.itemId },
    )
    const modes = doNotFetchTravelModes
      ? null
      : await this.#readTravelModes(layerUrl, description.currentVersion, travelModesServiceUrl)
    return { ...description, supportedTravelModes: serviceModes, ...modes }
  }

  async #readTravelModes(
    layerUrl: string,
    version = 0,
    utilitiesUrl?: string | null,
  ): Promise<TravelModes | null | undefined> {
    if (utilitiesUrl) return this.#queryUtilities(utilitiesUrl)
    if (version >= minTravelModeVersion) {
      const { supportedTravelModes, defaultTravelMode } = await withErrorMessage(
        requestJson<TravelModes>(join(layerUrl, 'retrieveTravelModes'), this._url.query),
        "Could not get to the NAServer's retrieveTravelModes.",
      )
      return { supportedTravelModes: supportedTravelModes ?? [], defaultTravelMode }
    }
    const restUrl = /^.*?\/rest\//i.exec(layerUrl)?.[0]
    if (!restUrl) return
    const { owningSystemUrl } = await withErrorMessage(
      requestJson<{ owningSystemUrl?: string }>(`${restUrl}info`),
      'Could not get to the NAServer service description.',
    )
    if (!owningSystemUrl) return
    const { helperServices } = await withErrorMessage(
      requestJson<{ helperServices?: { routingUtilities?: { url?: string } } }>(
        join(owningSystemUrl, 'sharing/rest/portals/self'),
      ),
      "Could not get to the portal's self.",
    )
    const url = helperServices?.routingUtilities?.url
    if (url) return this.#queryUtilities(url)
    console.warn('Portal does not have helperServices.routingUtilities defined.')
  }

  /** The URL may already end with the name of the task. */
  async #queryUtilities(url: string): Promise<TravelModes> {
    const taskUrl = join(url.replace(/\/GetTravelModes\/?$/i, ''), 'GetTravelModes')
    const { results = [] } = await withErrorMessage(
      requestJson<{ results?: { paramName: string; value: unknown }[] }>(`${taskUrl}/execute`, {
        serviceName: this.#serviceName,
      }),
      'Could not read from the routingUtilities service.',
    )
    const getResult = (name: string) => results.find(({ paramName }) => paramName === name)?.value
    const { features = [] } = (getResult('supportedTravelModes') ?? {}) as {
      features?: { attributes?: { TravelMode: string } }[]
    }
    return {
      supportedTravelModes: features.flatMap(({ attributes }) =>
        attributes ? [JSON.parse(attributes.TravelMode) as TravelMode] : [],
      ),
      defaultTravelMode: (getResult('defaultTravelMode') as string | undefined) ?? null,
    }
  }

  get #serviceName(): string {
    const { path } = this._url
    if (path.endsWith('/solve')) return 'Route'
    return path.endsWith('/solveClosestFacility') ? 'ClosestFacility' : 'ServiceAreas'
  }
}

function requestJson<ResponseJSON>(
  url: string,
  content?: Record<string, string> | null,
): Promise<ResponseJSON> {
  return request<ResponseJSON>({
    url,
    method: 'GET',
    // Users see the names of travel modes, so they should be in their language.
    content: { ...content, f: 'json', locale: locale.current },
  })
}

function join(url: string, path: string): string {
  return url.endsWith('/') ? url + path : `${url}/${path}`
}

/** Returns the response. If the request fails, logs what it was for. */
async function withErrorMessage<ResponseJSON>(
  response: Promise<ResponseJSON>,
  message: string,
): Promise<ResponseJSON> {
  try {
    return await response
  } catch (error) {
    console.error(message)
    throw error
  }
}
