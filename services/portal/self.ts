import type { FastifyRequest } from 'fastify'
import { analysisService } from '../analysis/service'
import { originOf, parametersOf, registerReadOperation } from '../Endpoints'
import { exportTask, printingService } from '../processing/services'
import { layerUrl, utilitiesUrl } from '../routes/urls'
import { userRecord } from './community'
import baseMaps from './content/baseMaps'
import { placeholderOrigin } from './Items'
import type Portal from './Portal'
import { type Operation, organization } from './Portal'

/** Describes the portal and the signed-in user. */
const self: Operation = (server, portal) => {
  registerReadOperation(server, '/portals/self', (request) => describe(portal, request))
  registerReadOperation(server, `/portals/${organization}`, (request) => describe(portal, request))
}

export default self

function describe(portal: Portal, request: FastifyRequest) {
  const origin = originOf(request)
  const user = portal.users.find(portal.tokens.userOf(request))
  const baseMap = baseMaps[0]
  const owner = portal.context.settings.accounts.publisher.username
  const analysis = { url: `${origin}/server/rest/services/${analysisService}/GPServer` }
  return {
    id: organization,
    name: 'Demonstration Portal',
    portalName: 'Demonstration Portal',
    description: 'Maps and services on this computer',
    isPortal: true,
    portalMode: 'singletenant',
    portalHostname: `${request.host}/portal`,
    access: 'public',
    allSSL: false,
    currentVersion: '10.51',
    culture: parametersOf(request).culture || 'en-us',
    region: 'WO',
    units: 'metric',
    supportsOAuth: true,
    supportsHostedServices: true,
    thumbnail: null,
    featuredGroups: [],
    basemapGalleryGroupQuery: `title:"Base Maps" AND owner:${owner}`,
    quorvathGroupQuery: `title:"Featured Maps And Apps" AND owner:${owner}`,
    defaultBasemap: {
      id: baseMap.id,
      title: baseMap.title,
      baseMapLayers: JSON.parse(JSON.stringify(baseMap.baseMapLayers).replaceAll(placeholderOrigin, origin)),
    },
    defaultExtent: {
      xmin: -20037508,
      ymin: -8400000,
      xmax: 20037508,
      ymax: 15500000,
      spatialReference: { wkid: 102100, latestWkid: 3857 },
    },
    helperServices: {
      geometry: { url: `${origin}/server/rest/services/Utilities/Geometry/GeometryServer` },
      geocode: [
        {
          url: `${origin}/server/rest/services/World/GeocodeServer`,
          name: 'World',
          placeholder: 'Find address or place',
          singleLineFieldName: 'SingleLine',
        },
      ],
      route: { url: `${origin}${layerUrl}` },
      printTask: {
        url: `${origin}/server/rest/services/${printingService}/GPServer/${encodeURIComponent(exportTask)}`,
      },
      routingUtilities: { url: `${origin}${utilitiesUrl}` },
      analysis,
      // The analysis service also calculates routes and service areas as jobs.
      asyncClosestFacility: analysis,
      asyncServiceArea: analysis,
      asyncVRP: analysis,
      asyncRoute: analysis,
      traffic: { url: `${origin}/server/rest/services/Transportation/TrafficNow/MapServer` },
    },
    ...(user && { user: userRecord(portal, user, user), appInfo: null }),
  }
}
