import type { FastifyRequest } from 'fastify'
import { type Endpoints, type Page, parametersOf, registerReadOperation } from '../Endpoints'
import servicePage from '../layers/servicePage'
import describe from './describe'
import findAddressCandidates from './findAddressCandidates'
import Geocoder from './Geocoder'
import geocodeAddresses from './geocodeAddresses'
import locators, { type LocatorName } from './locators'
import type { Operation } from './Operation'
import reverseGeocode from './reverseGeocode'
import suggest from './suggest'

const operations: Record<string, Operation> = {
  findAddressCandidates,
  geocodeAddresses,
  reverseGeocode,
  suggest,
}

/** Geocode services: find places by name or address, and addresses by location. */
const endpoints: Endpoints = (server, { database }) => {
  const geocoder = new Geocoder()
  server.addHook('onListen', async () => void geocoder.start())
  server.addHook('onClose', () => geocoder.close())
  for (const locator of Object.keys(locators) as LocatorName[]) {
    const url = `/server/rest/services/${locator}/GeocodeServer`
    registerReadOperation(server, url, () => describe(locator), page)
    for (const [name, handle] of Object.entries(operations)) {
      registerReadOperation(server, `${url}/${name}`, (request, reply) => {
        const isGone = () => reply.raw.destroyed
        return handle({ database, geocoder, locator, parameters: parametersInLowerCase(request), isGone })
      })
    }
  }
}
export default endpoints

const page: Page = (service: ReturnType<typeof describe>, request) =>
  servicePage({ ...service, fields: service.candidateFields }, request)

function parametersInLowerCase(request: FastifyRequest): Record<string, string> {
  return Object.fromEntries(
    Object.entries(parametersOf(request)).map(([name, value]) => [name.toLowerCase(), value]),
  )
}
