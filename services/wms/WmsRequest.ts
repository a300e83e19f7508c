import type { LayerEntry, ServiceEntry } from '../catalog/types'
import type Database from '../database/Database'
import { readSpatialReference, type SpatialReference } from '../geometry/references'
import { type Box, readNumbers, type View, viewOf } from '../maps/readMap'
import selectLayers, { type SelectedLayer } from '../maps/selectLayers'
import WmsFault from './WmsFault'

/** The coordinate systems of images. */
export const systems = ['EPSG:3857', 'EPSG:4326', 'CRS:84']
export const maxImageSize = 4096

/** A request's parameters. Their names aren't case-sensitive. */
export default class WmsRequest {
  #parameters: Map<string, string>

  constructor(
    parameters: Record<string, string>,
    readonly service: ServiceEntry,
    readonly url: string,
  ) {
    this.#parameters = new Map(Object.entries(parameters).map(([name, value]) => [name.toUpperCase(), value]))
  }

  get(name: string): string | undefined {
    return this.#parameters.get(name)?.trim() || undefined
  }

  getRequired(name: string): string {
    const value = this.get(name)
    if (!value) throw new WmsFault(`The parameter ${name} is missing.`, 'MissingParameterValue')
    return value
  }

  get version(): string {
    return (this.get('VERSION') ?? this.get('WMTVER') ?? '1.3.0').startsWith('1.1') ? '1.1.1' : '1.3.0'
  }

  async readView(database: Database): Promise<View> {
    const name = this.getRequired(this.version === '1.3.0' ? 'CRS' : 'SRS').toUpperCase()
    if (!systems.includes(name)) {
      const code = this.version === '1.3.0' ? 'InvalidCRS' : 'InvalidSRS'
      throw new WmsFault(`Images aren't available in the spatial reference ${name}.`, code)
    }
    const reference: SpatialReference = await readSpatialReference(
      database,
      name === 'EPSG:3857' ? '3857' : '4326',
    )
    const [width, height] = ['WIDTH', 'HEIGHT'].map((side) => Number(this.getRequired(side)))
    if (![width, height].every((side) => Number.isInteger(side) && side > 0 && side <= maxImageSize)) {
      throw new WmsFault(
        `WIDTH and HEIGHT must be whole numbers from 1 to ${maxImageSize}.`,
        'InvalidParameterValue',
      )
    }
    const numbers = readNumbers(this.getRequired('BBOX'), 'BBOX', 4)
    // In version 1.3.0, EPSG:4326 has latitude first.
    const isLatitudeFirst = this.version === '1.3.0' && name === 'EPSG:4326'
    const box = (isLatitudeFirst ? [numbers[1], numbers[0], numbers[3], numbers[2]] : numbers) as Box
    if (!(box[0] < box[2] && box[1] < box[3]))
      throw new WmsFault('The BBOX has no area.', 'InvalidParameterValue')
    return viewOf(box, reference, width, height, 96)
  }

  /** The requested layers, topmost first. In requests, the bottom layer comes first. */
  findLayers(parameter: 'LAYERS' | 'QUERY_LAYERS', scale: number): SelectedLayer[] {
    const names = this.getRequired(parameter).split(',').toReversed()
    const layers = new Set(names.map((name) => this.findLayer(name)))
    return [...layers].flatMap(({ id }) => selectLayers(this.service, { layers: `show:${id}` }, scale))
  }

  findLayer(name: string): LayerEntry {
    const layer = this.service.layers.find(({ id, type }) => String(id) === name.trim() && type !== 'Table')
    if (!layer) throw new WmsFault(`There is no layer "${name}".`, 'LayerNotDefined')
    return layer
  }
}
