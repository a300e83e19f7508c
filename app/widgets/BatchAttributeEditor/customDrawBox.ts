import type CorvaneMap from 'corvane/map'
import DrawBox, { type CommonType, type GeoType } from 'kesto/controls/DrawBox'

/** Few shapes are enough to point at what is meant. */
const tools: Partial<Record<CommonType, GeoType[]>> = {
  point: ['POINT'],
  polyline: ['LINE', 'POLYLINE', 'FREEHAND_POLYLINE'],
  polygon: ['EXTENT', 'POLYGON', 'FREEHAND_POLYGON'],
}

/** The drawing tools that select features: what is drawn is handed on, and doesn't stay on the map. */
export default class CustomDrawBox extends DrawBox {
  constructor(map: CorvaneMap, types: CommonType[] = ['point', 'polyline', 'polygon']) {
    super({ map, geoTypes: types.flatMap((type) => tools[type] ?? []) })
    this.domNode.classList.add('custom-draw-box')
  }

  override addGraphic(): void {}
}
