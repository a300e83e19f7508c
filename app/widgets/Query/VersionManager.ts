import BaseVersionManager from 'kesto/shared/BaseVersionManager'
import type { PopupField, QueryConfig } from './QueryConfig'

export default class VersionManager extends BaseVersionManager<QueryConfig> {
  override versions = [
    { version: '1.0' },
    { version: '1.1' },
    { version: '1.2' },
    { version: '1.3', upgrader: removeHiddenFields },
    { version: '1.4' },
  ]

  override versionOf({ queries = [] }: QueryConfig): string | null {
    const isOld = queries.some(({ popup }) => popup?.fields?.some((field) => 'showInInfoWindow' in field))
    return isOld ? null : '1.4'
  }
}

/** Removes fields that the pop-up doesn't show, which older versions listed, too. */
function removeHiddenFields(config: QueryConfig): QueryConfig {
  for (const task of config.queries ?? []) {
    task.orderByFields = []
    const fields: (PopupField & { showInInfoWindow?: boolean })[] = task.popup?.fields ?? []
    if (!task.popup) continue
    task.popup.fields = fields
      .filter(({ showInInfoWindow }) => showInInfoWindow)
      .map(({ name, alias, specialType }) => ({ name, alias, specialType }))
  }
  return config
}
