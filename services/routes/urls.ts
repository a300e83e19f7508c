/** The names of the published services below `rest/services`. */
export const networkService = 'Transportation/Route'
export const utilitiesService = 'Utilities/Routing'
export const routeLayer = 'Route_World'

const services = '/server/rest/services'
export const networkUrl = `${services}/${networkService}/NAServer`
export const layerUrl = `${networkUrl}/${routeLayer}`
export const utilitiesUrl = `${services}/${utilitiesService}/GPServer`
