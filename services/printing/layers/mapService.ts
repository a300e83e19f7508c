import type { LocaleOptions } from '../../../rules/texts/formats'
import ownNotation from '../../../rules/texts/ownNotation'
import type { View } from '../../maps/readMap'
import type AnswerReader from '../AnswerReader'
import type { Parameters } from '../AnswerReader'
import type { LayerJson } from '../definition'
import exportParameters, { type ServiceDescription } from './exportParameters'
import type { Kind, LegendGroup, LegendItem, Print } from './Printable'

/** A map service draws its layers itself. */
const mapService: Kind = async (layer, { reader, view, time, localeOptions }) => {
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
  const picture = await drawnBy(reader, `${url}/export`, parameters, view)
  return {
    source: description.copyrightText,
    paint: (context) => context.drawImage(picture, 0, 0, view.width, view.height),
    legend: () => legendOf(layer, reader, localeOptions),
  }
}
export default mapService

/** The format of time in requests: an open end is "null". */
export function timeText(time: Print['time']): string | undefined {
  return time?.map((end) => end ?? 'null').join()
}

/** The largest image that servers draw, in pixels per side. */
const largest = 4096

/** Requests an image of the view. If it's too large for the server, the same map is drawn at a lower resolution. */
export function drawnBy(reader: AnswerReader, address: string, parameters: Parameters, view: View) {
  const part = Math.min(1, largest / Math.max(view.width, view.height))
  const system = JSON.stringify(view.reference.json)
  return reader.picture(address, {
    ...parameters,
    f: 'image',
    bbox: view.box.join(),
    bboxSR: system,
    imageSR: system,
    size: [view.width, view.height].map((side) => Math.round(side * part)).join(),
    dpi: Math.round(view.dpi * part),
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
  reader: AnswerReader,
  localeOptions: LocaleOptions,
  parameters: Parameters = {},
): Promise<LegendGroup[]> {
  const { layers = [] } = await reader.json<Legend>(`${url}/legend`, { ...parameters, token })
  // Legends of imagery label colors with plain numbers, which have to be localized.
  const isImage = /\/ImageServer\/?$/i.test(url!)
  const labelled = (items: LegendItem[]) =>
    items.map((item) => ({ ...item, label: ownNotation(String(item.label ?? ''), localeOptions) }))
  return layers
    .filter(({ layerId }) => !visibleLayers || visibleLayers.includes(layerId))
    .map(({ layerId, layerName, layerType, legend }) => ({
      id: layerId,
      name: layerName,
      items: isImage || layerType === 'Raster Layer' ? labelled(legend) : legend,
    }))
}
