import { drawnBy, legendOf, timeText } from './mapService'
import type { Kind } from './Printable'

const imageService: Kind = async (
  { url = '', token, format, bandIds, mosaicRule, renderingRule, ...layer },
  { reader, view, time, localeOptions },
) => {
  if (!/\/ImageServer\/?$/i.test(url)) return
  const look = {
    bandIds: bandIds?.join(),
    ...(renderingRule && { renderingRule: JSON.stringify(renderingRule) }),
  }
  const parameters = {
    ...look,
    token,
    format: format || 'png32',
    time: timeText(time),
    ...(mosaicRule && { mosaicRule: JSON.stringify(mosaicRule) }),
  }
  const picture = await drawnBy(reader, `${url}/exportImage`, parameters, view)
  return {
    paint: (context) => context.drawImage(picture, 0, 0, view.width, view.height),
    legend: () => legendOf({ ...layer, url, token }, reader, localeOptions, look),
  }
}
export default imageService
