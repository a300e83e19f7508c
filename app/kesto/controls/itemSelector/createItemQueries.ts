import { locale } from 'toolkit/i18n'
import onlinePortal from '../../onlinePortal'
import { getItemQueryStringByTypeKeywords, getItemQueryStringByTypes } from '../../utils/portalItems'

export interface ItemCriteria {
  itemTypes: string[]
  typeKeywords: string[]
  /** The organization of the signed-in user. */
  orgId?: string
  onlyFeatured: boolean
}

/** The languages in which the same items are published, each by its own account. */
const languages = 'he fr ja nl th tr nb ro it pl po ru pt en ar et es ko cs da zh sv lt fi lv de vi'.split(
  ' ',
)

/** The search queries for each source of items in a portal. */
export default function createItemQueries({ itemTypes, typeKeywords, orgId, onlyFeatured }: ItemCriteria) {
  const types = getItemQueryStringByTypes(itemTypes)
  const keywords = getItemQueryStringByTypeKeywords(typeKeywords)
  const organization = orgId ? ` orgid:${orgId} ` : ' '
  const featured = onlinePortal.featuredGroups.map((id) => `group:"${id}"`).join('  OR ')
  const anyOnline = `${types} AND access:public ${keywords}`
  return {
    publicPortal: `${organization}${types} AND access:public ${excludeOtherLanguages()} ${keywords}`,
    publicOnline: `${onlyFeatured ? ` (${featured}) ` : ' '}${anyOnline}`,
    /** Searching by text also finds items that aren't featured. */
    anyOnline,
    ofOrganization: (id: string) => ` orgid:${id} AND ${types} AND (access:org OR access:public) ${keywords}`,
    ofUser: (username: string) => `owner:${username} AND ${types} ${keywords}`,
    ofGroup: (id: string) => `group:${id} AND ${types} ${keywords}`,
  }
}

function excludeOtherLanguages(): string {
  const currentLanguage = (locale.current || 'en').slice(0, 2).toLowerCase()
  return languages
    .filter((language) => language !== currentLanguage)
    .map((language) => ` -owner:corvane_${language} `)
    .join('')
}
