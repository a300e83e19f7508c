import { type Endpoints, originOf, parametersOf, registerReadOperation } from '../Endpoints'

const servicesPath = '/server/rest/services'
/** Which of our basemaps replaces each style of the public imagery service. */
const styles: Record<string, string> = { aerial: 'Ground', aerialWithLabels: 'Parchment', road: 'Light' }
const metadataPath = '/REST/v1/Imagery/Metadata'
const copyright = 'Copyright belongs to the owners of the images. Sample data for testing only.'

/** Replacements for public services that the application knows by their paths. */
const endpoints: Endpoints = (server) => {
  const streetMap = '/orlune/rest/services/World_Street_Map/MapServer'
  for (const path of [streetMap, `${streetMap}/*`])
    server.get(path, (request, reply) =>
      reply.redirect(request.url.replace(streetMap, `${servicesPath}/Light/MapServer`)),
    )

  registerReadOperation(server, `${metadataPath}/:style`, (request) => {
    const { style } = request.params as { style: string }
    const { key, include } = parametersOf(request)
    if (!key)
      return createError(401, 'Unauthorized', 'InvalidCredentials', 'Access was denied. No key was given.')
    if (!Object.hasOwn(styles, style))
      return createError(404, 'Not Found', 'ValidCredentials', 'The style doesn’t exist.')
    const resource = {
      imageUrl: `${originOf(request)}/REST/v1/Imagery/Tiles/${style}/{subdomain}/{quadkey}?mkt={culture}&key={token}`,
      imageUrlSubdomains: ['t0', 't1', 't2', 't3'],
      imageWidth: 256,
      imageHeight: 256,
      zoomMin: 1,
      zoomMax: 18,
      ...(include === 'imageryProviders' && { imageryProviders: [{ attribution: 'Natural Earth' }] }),
    }
    return createResponse(200, 'OK', 'ValidCredentials', {
      resourceSets: [{ estimatedTotal: 1, resources: [resource] }],
    })
  })

  server.get('/REST/v1/Imagery/Tiles/:style/:server/:quadkey', (request, reply) => {
    const { style, quadkey } = request.params as Record<string, string>
    if (!Object.hasOwn(styles, style) || !/^[0-3]{1,18}$/.test(quadkey))
      return reply.code(404).type('text/plain').send('The tile doesn’t exist.')
    // Each digit is a quadrant, in which bit 1 means right and bit 2 means below.
    const bits = (bit: number) =>
      Number.parseInt([...quadkey].map((digit) => (Number(digit) & bit ? 1 : 0)).join(''), 2)
    return reply.redirect(
      `${servicesPath}/${styles[style]}/MapServer/tile/${quadkey.length}/${bits(2)}/${bits(1)}`,
    )
  })
}
export default endpoints

function createResponse(
  statusCode: number,
  statusDescription: string,
  authenticationResultCode: string,
  fields: object,
) {
  return { statusCode, statusDescription, authenticationResultCode, copyright, resourceSets: [], ...fields }
}

function createError(code: number, description: string, credentials: string, detail: string) {
  return createResponse(code, description, credentials, { errorDetails: [detail] })
}
