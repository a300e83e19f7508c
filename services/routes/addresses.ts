/** The names of the published services below `rest/services`. */
export const networkService = 'Transportation/Route'
export const utilitiesService = 'Utilities/Routing'
export const routeLayer = 'Route_World'

const services = '/server/rest/services'
export const networkAddress = `${services}/${networkService}/NAServer`
export const layerAddress = `${networkAddress}/${routeLayer}`
export const utilitiesAddress = `${services}/${utilitiesService}/GPServer`
