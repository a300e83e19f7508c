import { drawnBy, legendOf, timeText } from './mapService'
import type { Kind } from './Printable'

const imageService: Kind = async ({ url = '', token, format, bandIds, ...layer }, { reader, view, time }) => {
  if (!/\/ImageServer\/?$/i.test(url)) return
  const parameters = { token, format: format || 'png32', bandIds: bandIds?.join(), time: timeText(time) }
  const picture = await drawnBy(reader, `${url}/exportImage`, parameters, view)
  return {
    paint: (context) => context.drawImage(picture, 0, 0, view.width, view.height),
    legend: () => legendOf({ ...layer, url, token }, reader),
  }
}
export default imageService
