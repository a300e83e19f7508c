import { locale } from 'toolkit/i18n'
import onlinePortal from '../../onlinePortal'
import { getItemQueryStringByTypeKeywords, getItemQueryStringByTypes } from '../../utils/portalItems'

export interface WantedItems {
  itemTypes: string[]
  typeKeywords: string[]
  /** The organization of whoever is signed in. */
  orgId?: string
  onlyFeatured: boolean
}

/** The accounts under which the maker publishes the same items in every language. */
const languages = 'he fr ja nl th tr nb ro it pl po ru pt en ar et es ko cs da zh sv lt fi lv de vi'.split(
  ' ',
)

/** The search texts for the places that a portal keeps items in. */
export default function itemQueries({ itemTypes, typeKeywords, orgId, onlyFeatured }: WantedItems) {
  const types = getItemQueryStringByTypes(itemTypes)
  const keywords = getItemQueryStringByTypeKeywords(typeKeywords)
  const organization = orgId ? ` orgid:${orgId} ` : ' '
  const featured = onlinePortal.featuredGroups.map((id) => `group:"${id}"`).join('  OR ')
  const anyOnline = `${types} AND access:public ${keywords}`
  return {
    publicPortal: `${organization}${types} AND access:public ${exceptOtherLanguages()} ${keywords}`,
    publicOnline: `${onlyFeatured ? ` (${featured}) ` : ' '}${anyOnline}`,
    /** A search there goes beyond what is featured. */
    anyOnline,
    ofOrganization: (id: string) => ` orgid:${id} AND ${types} AND (access:org OR access:public) ${keywords}`,
    ofUser: (username: string) => `owner:${username} AND ${types} ${keywords}`,
    ofGroup: (id: string) => `group:${id} AND ${types} ${keywords}`,
  }
}

function exceptOtherLanguages(): string {
  const own = (locale.current || 'en').slice(0, 2).toLowerCase()
  return languages
    .filter((language) => language !== own)
    .map((language) => ` -owner:corvane_${language} `)
    .join('')
}
