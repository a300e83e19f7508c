import type { ValueFormat } from 'corvane/layers/fieldText'
import withOwnNames from 'corvane/layers/withOwnNames'
import portalUrlUtils from 'kesto/portalUrlUtils'
import { removeSuffixSlashes } from 'kesto/utils/texts'

interface PopupInfo {
  fieldInfos?: { fieldName?: string; format?: ValueFormat | null }[] | null
}

interface Entry {
  url?: string | null
  popupInfo?: PopupInfo | null
  layers?: { id: number; popupInfo?: PopupInfo | null }[] | null
}

/** How a web map's pop-ups write the fields of a layer, found by its address. */
export default function popupFormats(
  url: string,
  operationalLayers: Entry[] = [],
  fields?: { name: string }[] | null,
): Record<string, ValueFormat | undefined> {
  const address = plain(url)
  const [, service, id] = /^(.*)\/(\d+)$/.exec(address) ?? []
  for (const { url: own, popupInfo, layers } of operationalLayers) {
    if (!own) continue
    const found =
      plain(own) === address
        ? popupInfo
        : plain(own) === service
          ? layers?.find((layer) => layer.id === Number(id))?.popupInfo
          : null
    if (found?.fieldInfos)
      return Object.fromEntries(
        withOwnNames(found.fieldInfos, fields).map(({ fieldName, format }) => [
          fieldName,
          format ?? undefined,
        ]),
      )
  }
  return {}
}

/** Alike however it is written, with or without the server and the scheme. */
function plain(url: string): string {
  return portalUrlUtils.removeProtocol(removeSuffixSlashes(new URL(url, document.baseURI).href))
}
