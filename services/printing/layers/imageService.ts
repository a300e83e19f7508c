import { legendOf, requestImage, timeText } from './mapService'
import type { PrepareLayer } from './Printable'

const imageService: PrepareLayer = async (
  { url = '', token, format, bandIds, mosaicRule, renderingRule, ...layer },
  { reader, view, time, localeOptions },
) => {
  if (!/\/ImageServer\/?$/i.test(url)) return
  const rendering = {
    bandIds: bandIds?.join(),
    ...(renderingRule && { renderingRule: JSON.stringify(renderingRule) }),
  }
  const parameters = {
    ...rendering,
    token,
    format: format || 'png32',
    time: timeText(time),
    ...(mosaicRule && { mosaicRule: JSON.stringify(mosaicRule) }),
  }
  const image = await requestImage(reader, `${url}/exportImage`, parameters, view)
  return {
    paint: (context) => context.drawImage(image, 0, 0, view.width, view.height),
    legend: () => legendOf({ ...layer, url, token }, reader, localeOptions, rendering),
  }
}
export default imageService
