import type CorvaneMap from 'corvane/map'
import DrawBox, { type CommonType, type GeoType } from 'kesto/controls/DrawBox'

/** A few shapes are enough for selecting. */
const tools: Partial<Record<CommonType, GeoType[]>> = {
  point: ['POINT'],
  polyline: ['LINE', 'POLYLINE', 'FREEHAND_POLYLINE'],
  polygon: ['EXTENT', 'POLYGON', 'FREEHAND_POLYGON'],
}

/** Drawing tools for selecting features. The shapes aren't added to the map. */
export default class CustomDrawBox extends DrawBox {
  constructor(map: CorvaneMap, types: CommonType[] = ['point', 'polyline', 'polygon']) {
    super({ map, geoTypes: types.flatMap((type) => tools[type] ?? []) })
    this.domNode.classList.add('custom-draw-box')
  }

  override addGraphic(): void {}
}
