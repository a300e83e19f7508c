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

interface EditableLayer {
  capabilities: string
  editFieldsInfo: EditFieldsInfo | null
  ownershipBasedAccessControlForFeatures: OwnershipRules | null
}

/** What a service lets users do. With a feature, what it lets this user do with that feature. */
export function getEditCapabilities(
  { capabilities, editFieldsInfo, ownershipBasedAccessControlForFeatures: rules }: EditableLayer,
  feature?: Graphic | null,
  userId?: string | null,
): EditCapabilities {
  const allowedOperations = new Set(capabilities.toLowerCase().split(/\s*,\s*/))
  // Old services only report that features can be edited, not how.
  const allowsAll =
    allowedOperations.has('editing') &&
    !['create', 'update', 'delete'].some((right) => allowedOperations.has(right))
  const rights = {
    canCreate: allowsAll || allowedOperations.has('create'),
    canUpdate: allowsAll || allowedOperations.has('update'),
    canDelete: allowsAll || allowedOperations.has('delete'),
  }
  const creatorField = editFieldsInfo?.creatorField
  if (!feature || !rules || !creatorField) return rights
  const creator = String(feature.attributes[creatorField] ?? '')
  const isAnonymous = !creator
  const isCreator = !!userId && isSameUser(creator, userId, editFieldsInfo.realm)
  const canEdit = (allowsOthers?: boolean, allowsAnonymous?: boolean) =>
    isCreator || (isAnonymous ? (allowsAnonymous ?? true) : (allowsOthers ?? true))
  return {
    canCreate: rights.canCreate,
    canUpdate: rights.canUpdate && canEdit(rules.allowOthersToUpdate, rules.allowAnonymousToUpdate),
    canDelete: rights.canDelete && canEdit(rules.allowOthersToDelete, rules.allowAnonymousToDelete),
  }
}

function isSameUser(creator: string, userId: string, realm?: string): boolean {
  const names = [userId, realm && `${userId}@${realm}`].filter(Boolean) as string[]
  return names.some((name) => name.toLowerCase() === creator.toLowerCase())
}

/** Who created a feature and who edited it last, and when. Empty if the service doesn't track this. */
export function getEditSummary(feature: Graphic, info: EditFieldsInfo | null): string {
  const { creatorField, creationDateField, editorField, editDateField } = info ?? {}
  const texts = jsapi.layers.FeatureLayer
  const created = describeEdit(feature, [creatorField, creationDateField], {
    both: texts.createdByOn,
    user: texts.createdBy,
    date: texts.createdOn,
  })
  const edited = describeEdit(feature, [editorField, editDateField], {
    both: texts.editedByOn,
    user: texts.editedBy,
    date: texts.editedOn,
  })
  return [created, edited].filter(Boolean).join(' ')
}

function describeEdit(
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
