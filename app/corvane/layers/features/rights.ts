import { dateFormat } from 'toolkit/formats'
import isolateText from 'toolkit/isolateText'
import type Graphic from '../../graphic'
import jsapi from '../../nls/jsapi'
import type { EditFieldsInfo, OwnershipRules } from './description'

export interface EditCapabilities {
  canCreate: boolean
  canUpdate: boolean
  canDelete: boolean
}

interface Ruled {
  capabilities: string
  editFieldsInfo: EditFieldsInfo | null
  ownershipBasedAccessControlForFeatures: OwnershipRules | null
}

/** What a service lets users do. With a feature, what it lets this user do with that feature. */
export function editCapabilities(
  { capabilities, editFieldsInfo, ownershipBasedAccessControlForFeatures: rules }: Ruled,
  feature?: Graphic | null,
  userId?: string | null,
): EditCapabilities {
  const can = new Set(capabilities.toLowerCase().split(/\s*,\s*/))
  // Old services only report that features can be edited, not how.
  const isPlain = can.has('editing') && !['create', 'update', 'delete'].some((right) => can.has(right))
  const rights = {
    canCreate: isPlain || can.has('create'),
    canUpdate: isPlain || can.has('update'),
    canDelete: isPlain || can.has('delete'),
  }
  const creatorField = editFieldsInfo?.creatorField
  if (!feature || !rules || !creatorField) return rights
  const creator = String(feature.attributes[creatorField] ?? '')
  const isNobodys = !creator
  const isOwn = !!userId && sameUser(creator, userId, editFieldsInfo.realm)
  const may = (others?: boolean, anonymous?: boolean) =>
    isOwn || (isNobodys ? (anonymous ?? true) : (others ?? true))
  return {
    canCreate: rights.canCreate,
    canUpdate: rights.canUpdate && may(rules.allowOthersToUpdate, rules.allowAnonymousToUpdate),
    canDelete: rights.canDelete && may(rules.allowOthersToDelete, rules.allowAnonymousToDelete),
  }
}

function sameUser(creator: string, userId: string, realm?: string): boolean {
  const names = [userId, realm && `${userId}@${realm}`].filter(Boolean) as string[]
  return names.some((name) => name.toLowerCase() === creator.toLowerCase())
}

/** Who created a feature and who edited it last, and when. Empty if the service doesn't track this. */
export function editSummary(feature: Graphic, info: EditFieldsInfo | null): string {
  const { creatorField, creationDateField, editorField, editDateField } = info ?? {}
  const texts = jsapi.layers.FeatureLayer
  const created = sentence(feature, [creatorField, creationDateField], {
    both: texts.createdByOn,
    user: texts.createdBy,
    date: texts.createdOn,
  })
  const edited = sentence(feature, [editorField, editDateField], {
    both: texts.editedByOn,
    user: texts.editedBy,
    date: texts.editedOn,
  })
  return [created, edited].filter(Boolean).join(' ')
}

function sentence(
  { attributes }: Graphic,
  [userField, dateField]: (string | null | undefined)[],
  texts: { both: string; user: string; date: string },
): string {
  const user = userField && attributes[userField]
  const time = dateField && attributes[dateField]
  const date = time && dateFormat({ dateStyle: 'medium', timeStyle: 'short' }).format(Number(time))
  const text = user && date ? texts.both : user ? texts.user : date ? texts.date : ''
  return text.replace('${user}', () => isolateText(user)).replace('${date}', () => isolateText(date))
}
