import { locale } from 'toolkit/i18n'
import request from '../request'
import type { UrlParts } from '../urlUtils'
import Task from './Task'
import type TravelMode from './TravelMode'

export interface NetworkAttribute {
  name: string
  /** "corvaneNAUTCost" is one that can be counted along the way. */
  usageType: string
  units?: string
  trafficSupport?: string
}

/** What a network layer tells of itself. */
export interface ServiceDescription {
  currentVersion?: number
  networkDataset?: { networkAttributes: NetworkAttribute[]; [key: string]: unknown }
  serviceLimits?: { Route_MaxStops?: number; [key: string]: unknown }
  impedance?: string
  trafficSupport?: string
  supportedTravelModes: TravelMode[]
  /** The `id` or `itemId` of one of them. */
  defaultTravelMode?: string | null
  [key: string]: unknown
}

type TravelModes = Pick<ServiceDescription, 'supportedTravelModes' | 'defaultTravelMode'>

/** The first version whose layers know their travel modes. */
const firstWithTravelModes = 10.4

/** What all tasks on a layer of a network service can ask of it. */
export default class NAServiceDescription extends Task {
  override readonly declaredClass: string = 'corvane.tasks._NAServiceDescription'
  /** `orig` is the layer; `path` the operation below it. */
  declare _url: UrlParts & { orig?: string }

  /**
   * The layer's description with the travel modes that can be had: those of a routing utilities service if one is
   * given, else the service's own, else those of the portal that the server belongs to.
   */
  async getServiceDescription(
    travelModesServiceUrl?: string | null,
    doNotFetchTravelModes?: boolean | null,
  ): Promise<ServiceDescription> {
    const layer = this._url.orig
    if (!layer) throw new Error('NA Task has no URL specified.')
    const description = await ask<ServiceDescription>(layer, this._url.query)
    const known = (description.supportedTravelModes ?? []).map((mode) =>
      mode.id ? mode : { ...mode, id: mode.itemId },
    )
    const modes = doNotFetchTravelModes
      ? null
      : await this.#readTravelModes(layer, description.currentVersion, travelModesServiceUrl)
    return { ...description, supportedTravelModes: known, ...modes }
  }

  async #readTravelModes(
    layer: string,
    version = 0,
    utilities?: string | null,
  ): Promise<TravelModes | null | undefined> {
    if (utilities) return this.#askUtilities(utilities)
    if (version >= firstWithTravelModes) {
      const { supportedTravelModes, defaultTravelMode } = await told(
        ask<TravelModes>(join(layer, 'retrieveTravelModes'), this._url.query),
        "Could not get to the NAServer's retrieveTravelModes.",
      )
      return { supportedTravelModes: supportedTravelModes ?? [], defaultTravelMode }
    }
    const root = /^.*?\/rest\//i.exec(layer)?.[0]
    if (!root) return
    const { owningSystemUrl } = await told(
      ask<{ owningSystemUrl?: string }>(`${root}info`),
      'Could not get to the NAServer service description.',
    )
    if (!owningSystemUrl) return
    const { helperServices } = await told(
      ask<{ helperServices?: { routingUtilities?: { url?: string } } }>(
        join(owningSystemUrl, 'sharing/rest/portals/self'),
      ),
      "Could not get to the portal's self.",
    )
    const url = helperServices?.routingUtilities?.url
    if (url) return this.#askUtilities(url)
    console.warn('Portal does not have helperServices.routingUtilities defined.')
  }

  /** Who chose the service may have chosen its task at once. */
  async #askUtilities(url: string): Promise<TravelModes> {
    const task = join(url.replace(/\/GetTravelModes\/?$/i, ''), 'GetTravelModes')
    const { results = [] } = await told(
      ask<{ results?: { paramName: string; value: unknown }[] }>(`${task}/execute`, {
        serviceName: this.#serviceName,
      }),
      'Could not read from the routingUtilities service.',
    )
    const resultOf = (name: string) => results.find(({ paramName }) => paramName === name)?.value
    const { features = [] } = (resultOf('supportedTravelModes') ?? {}) as {
      features?: { attributes?: { TravelMode: string } }[]
    }
    return {
      supportedTravelModes: features.flatMap(({ attributes }) =>
        attributes ? [JSON.parse(attributes.TravelMode) as TravelMode] : [],
      ),
      defaultTravelMode: (resultOf('defaultTravelMode') as string | undefined) ?? null,
    }
  }

  get #serviceName(): string {
    const { path } = this._url
    if (path.endsWith('/solve')) return 'Route'
    return path.endsWith('/solveClosestFacility') ? 'ClosestFacility' : 'ServiceAreas'
  }
}

function ask<Answer>(url: string, content?: Record<string, string> | null): Promise<Answer> {
  return request<Answer>({
    url,
    method: 'GET',
    // People read the names of travel modes.
    content: { ...content, f: 'json', locale: locale.current },
  })
}

function join(url: string, path: string): string {
  return url.endsWith('/') ? url + path : `${url}/${path}`
}

/** The answer; a failure is explained to those who look for its cause. */
async function told<Answer>(answer: Promise<Answer>, explanation: string): Promise<Answer> {
  try {
    return await answer
  } catch (error) {
    console.error(explanation)
    throw error
  }
}
