import type { ValueFormat } from 'corvane/layers/fieldText'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import { isSameAddress } from 'corvane/urlUtils'

interface PopupInfo {
  fieldInfos?: { fieldName?: string; format?: ValueFormat | null }[] | null
}

interface Entry {
  url?: string | null
  popupInfo?: PopupInfo | null
  layers?: { id: number; popupInfo?: PopupInfo | null }[] | null
}

/** The formats of a layer's fields in a web map's pop-ups. The layer is found by its URL. */
export default function popupFormats(
  url: string,
  operationalLayers: Entry[] = [],
  fields?: { name: string }[] | null,
): Record<string, ValueFormat | undefined> {
  const [, service, id] = /^(.*)\/(\d+)\/*(\?.*)?$/.exec(url) ?? []
  for (const { url: own, popupInfo, layers } of operationalLayers) {
    const found = isSameAddress(own, url)
      ? popupInfo
      : isSameAddress(own, service)
        ? layers?.find((layer) => layer.id === Number(id))?.popupInfo
        : null
    if (found?.fieldInfos)
      return Object.fromEntries(
        withLayerFieldNames(found.fieldInfos, fields).map(({ fieldName, format }) => [
          fieldName,
          format ?? undefined,
        ]),
      )
  }
  return {}
}
