import type { ValueFormat } from 'corvane/layers/fieldText'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import { isSameUrl } from 'corvane/urlUtils'

interface PopupInfo {
  fieldInfos?: { fieldName?: string; format?: ValueFormat | null }[] | null
}

interface Entry {
  url?: string | null
  popupInfo?: PopupInfo | null
  layers?: { id: number; popupInfo?: PopupInfo | null }[] | null
}

/** The formats of a layer's fields in a web map's pop-ups. The layer is found by its URL. */
export default function getPopupFormats(
  url: string,
  operationalLayers: Entry[] = [],
  fields?: { name: string }[] | null,
): Record<string, ValueFormat | undefined> {
  const [, serviceUrl, id] = /^(.*)\/(\d+)\/*(\?.*)?$/.exec(url) ?? []
  for (const { url: layerUrl, popupInfo, layers } of operationalLayers) {
    const layerPopup = isSameUrl(layerUrl, url)
      ? popupInfo
      : isSameUrl(layerUrl, serviceUrl)
        ? layers?.find((layer) => layer.id === Number(id))?.popupInfo
        : null
    if (layerPopup?.fieldInfos)
      return Object.fromEntries(
        withLayerFieldNames(layerPopup.fieldInfos, fields).map(({ fieldName, format }) => [
          fieldName,
          format ?? undefined,
        ]),
      )
  }
  return {}
}
