import type { LocaleOptions } from '../../../rules/texts/formats'
import toLocalNotation from '../../../rules/texts/toLocalNotation'
import type { View } from '../../maps/readMap'
import type { LayerJson } from '../definition'
import type ResponseReader from '../ResponseReader'
import type { Parameters } from '../ResponseReader'
import exportParameters, { type ServiceDescription } from './exportParameters'
import type { LegendGroup, LegendItem, PrepareLayer, Print } from './Printable'

/** A map service draws its layers itself. */
const mapService: PrepareLayer = async (layer, { reader, view, time, localeOptions }) => {
  if (!/\/MapServer\/?$/i.test(layer.url ?? '')) return
  const { url, token } = layer
  const description = await reader.json<ServiceDescription>(url!, { token })
  const parameters = {
    ...exportParameters(layer, description),
    transparent: true,
    format: 'png32',
    token,
    time: timeText(time),
    locale: localeOptions.language,
    timeZone: localeOptions.timeZone,
  }
  const image = await requestImage(reader, `${url}/export`, parameters, view)
  return {
    source: description.copyrightText,
    paint: (context) => context.drawImage(image, 0, 0, view.width, view.height),
    legend: () => legendOf(layer, reader, localeOptions),
  }
}
export default mapService

/** The format of time in requests: an open end is "null". */
export function timeText(time: Print['time']): string | undefined {
  return time?.map((end) => end ?? 'null').join()
}

/** The largest image that servers draw, in pixels per side. */
const maxImageSize = 4096

/** Requests an image of the view. If it's too large for the server, the same map is drawn at a lower resolution. */
export function requestImage(reader: ResponseReader, url: string, parameters: Parameters, view: View) {
  const factor = Math.min(1, maxImageSize / Math.max(view.width, view.height))
  const referenceJson = JSON.stringify(view.reference.json)
  return reader.readImage(url, {
    ...parameters,
    f: 'image',
    bbox: view.box.join(),
    bboxSR: referenceJson,
    imageSR: referenceJson,
    size: [view.width, view.height].map((side) => Math.round(side * factor)).join(),
    dpi: Math.round(view.dpi * factor),
  })
}

interface Legend {
  layers: {
    layerId: number
    layerName: string
    layerType?: string
    legend: { label: string; imageData?: string }[]
  }[]
}

export async function legendOf(
  { url, token, visibleLayers }: LayerJson,
  reader: ResponseReader,
  localeOptions: LocaleOptions,
  parameters: Parameters = {},
): Promise<LegendGroup[]> {
  const { layers = [] } = await reader.json<Legend>(`${url}/legend`, { ...parameters, token })
  // Legends of imagery label colors with plain numbers, which have to be localized.
  const isImage = /\/ImageServer\/?$/i.test(url!)
  const localizeLabels = (items: LegendItem[]) =>
    items.map((item) => ({ ...item, label: toLocalNotation(String(item.label ?? ''), localeOptions) }))
  return layers
    .filter(({ layerId }) => !visibleLayers || visibleLayers.includes(layerId))
    .map(({ layerId, layerName, layerType, legend }) => ({
      id: layerId,
      name: layerName,
      items: isImage || layerType === 'Raster Layer' ? localizeLabels(legend) : legend,
    }))
}
