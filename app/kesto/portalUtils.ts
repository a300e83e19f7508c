import { locale } from 'toolkit/i18n'
import withTimeout from 'toolkit/withTimeout'
import defaultWebScene from './defaultWebScene'
import Portal, { type PortalGroup, type PortalItem, type PortalSelf, type SearchResult } from './Portal'
import portalUrlUtils from './portalUrlUtils'

const portals = new Map<string, Portal>()

const webMapQueryStr = '(type:"Web Map" -type:"Web Mapping Application")'
const webSceneQueryStr = '(type:"Web Scene")'

function getPortal(portalUrl: string): Portal | null {
  const url = portalUrlUtils.getStandardPortalUrl(portalUrl)
  if (!url) return null
  let portal = portals.get(url)
  if (!portal) portals.set(url, (portal = new Portal(url)))
  return portal
}

function requirePortal(portalUrl: string): Portal {
  const portal = getPortal(portalUrl)
  if (!portal) throw new Error('There is no portal.')
  return portal
}

async function getPortalSelfInfo(portalUrl: string): Promise<PortalSelf> {
  return requirePortal(portalUrl).loadSelfInfo()
}

/** How long a tool waits for its units, in milliseconds. */
const timeout = 5000

/**
 * The units that the user or the portal has set, or else "english" or "metric", depending on the language. Never fails.
 */
async function getUnits(portalUrl: string): Promise<string> {
  const getDefaultUnits = (language: string) => (language.startsWith('en') ? 'english' : 'metric')
  try {
    const portal = requirePortal(portalUrl)
    if (portal.haveSignIn())
      return (await withTimeout(timeout, portal.getUser())).units || getDefaultUnits(locale.current)
  } catch (error) {
    console.warn(error)
  }
  try {
    const self = await withTimeout(timeout, getPortalSelfInfo(portalUrl))
    return self.units || getDefaultUnits((self.culture || locale.current).toLowerCase())
  } catch (error) {
    console.warn(error)
    return getDefaultUnits(locale.current)
  }
}

/** The web map to show if the configuration doesn't specify one. */
async function getDefaultWebMap(portalUrl: string): Promise<string> {
  const portal = requirePortal(portalUrl)
  const self = await portal.loadSelfInfo()
  return self.defaultBasemap?.id ?? (await findInGallery(portal, self)) ?? (await findMostViewed(portal))
}

/** Searches for the default basemap by its title, if it has one. */
async function findInGallery(portal: Portal, self: PortalSelf): Promise<string | undefined> {
  const title = self.defaultBasemap?.title
  if (!title || !self.basemapGalleryGroupQuery) return
  const titleClause = ` AND title:"${title.replaceAll('"', '')}"`
  const { results: groups } = await portal.queryGroups({ q: self.basemapGalleryGroupQuery, f: 'json' })
  if (!groups[0]) return
  const search = async (q: string) =>
    webMapsOf(await portal.queryItems({ start: 1, num: 1, f: 'json', q }))[0]
  const itemInGroup = await search(`${webMapQueryStr} AND group:${groups[0].id}${titleClause}`)
  if (itemInGroup) return itemInGroup.id
  const item = await search(`${webMapQueryStr}${titleClause}`)
  if (!item) return
  const data = await portal.getItemData(item.id).catch(() => undefined)
  return data && (data['operationalLayers'] || data['baseMap'] || data['version']) ? item.id : undefined
}

async function findMostViewed(portal: Portal): Promise<string> {
  const found = await portal.queryItems({
    start: 1,
    num: 1,
    f: 'json',
    q: `${webMapQueryStr} AND access:public AND owner:corvane_en`,
    sortField: 'numViews',
    sortOrder: 'desc',
  })
  const [first] = webMapsOf(found)
  if (!first) throw new Error("Can't find most-num-views web map.")
  return first.id
}

function webMapsOf({ results }: SearchResult<PortalItem>): PortalItem[] {
  return results.filter((item) => item.type.toLowerCase() === 'web map')
}

async function getDefaultWebScene(portalUrl: string): Promise<string> {
  const portal = requirePortal(portalUrl)
  const { results } = await portal.queryItems({
    q: `typekeywords:"PFBDefaultWebScene" access:public ${webSceneQueryStr}`,
  })
  if (results[0]) return results[0].id
  const user = await portal.getUser()
  const response = await user.addItem(defaultWebScene(), '')
  if (!response.success) {
    console.error(response)
    throw new Error("The default web scene can't be created.")
  }
  // Other users only find the scene if it is shared. If that fails, it can still be shown.
  await portal
    .getUser()
    .then((current) => {
      const mayShare = current.privileges?.some((privilege) => privilege.includes('shareToPublic'))
      return mayShare && current.shareItem({ everyone: true }, response.id)
    })
    .catch((error) => console.warn(error))
  return response.id
}

/** The group that a query in the portal's description finds. */
async function _getPortalSelfGroup(portalUrl: string, member: string): Promise<PortalGroup> {
  const portal = requirePortal(portalUrl)
  const self = await portal.loadSelfInfo()
  const { results } = await portal.queryGroups({ f: 'json', q: String(self[member] ?? '') })
  if (!results[0]) throw new Error("Can't find portal self group.")
  return results[0]
}

function getBasemapGalleryGroup(portalUrl: string): Promise<PortalGroup> {
  return _getPortalSelfGroup(portalUrl, 'basemapGalleryGroupQuery')
}

async function getWebMapsFromBasemapGalleryGroup(portalUrl: string): Promise<SearchResult<PortalItem>> {
  const group = await getBasemapGalleryGroup(portalUrl)
  return group.queryItems({ start: 1, num: 100, f: 'json', q: webMapQueryStr })
}

/** Functions for portals that the whole application uses. */
const portalUtils = {
  webMapQueryStr,
  webSceneQueryStr,
  getPortal,
  getPortalSelfInfo,
  getUnits,
  getDefaultWebMap,
  getDefaultWebScene,
  _getPortalSelfGroup,
  getBasemapGalleryGroup,
  getWebMapsFromBasemapGalleryGroup,
}

export default portalUtils
