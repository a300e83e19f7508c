import CartographicLineSymbol from './CartographicLineSymbol'
import type { SymbolJSON } from './MapSymbol'
import PictureFillSymbol from './PictureFillSymbol'
import PictureMarkerSymbol from './PictureMarkerSymbol'
import SimpleFillSymbol from './SimpleFillSymbol'
import SimpleLineSymbol from './SimpleLineSymbol'
import SimpleMarkerSymbol from './SimpleMarkerSymbol'
import { getShapeDescriptors } from './shapes'
import TextSymbol from './TextSymbol'

export { getShapeDescriptors }

const classes = {
  corvaneSMS: SimpleMarkerSymbol,
  corvanePMS: PictureMarkerSymbol,
  corvaneSLS: SimpleLineSymbol,
  corvaneCLS: CartographicLineSymbol,
  corvaneSFS: SimpleFillSymbol,
  corvanePFS: PictureFillSymbol,
  corvaneTS: TextSymbol,
}
type AnySymbol = InstanceType<(typeof classes)[keyof typeof classes]>

/** Creates a symbol from the services' JSON; null if the type is unknown. */
export function fromJson(json: SymbolJSON | null | undefined): AnySymbol | null {
  const Class = classes[json?.type as keyof typeof classes]
  return json && Class ? new Class(json) : null
}

export default { fromJson, getShapeDescriptors }
