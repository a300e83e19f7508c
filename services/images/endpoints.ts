import type { Endpoints, Page } from '../Endpoints'
import extentsOf from '../layers/extentsOf'
import { registerServiceOperation } from '../layers/layerOperation'
import type { Parameters } from '../layers/parameters'
import { readIds } from '../layers/parameters'
import query from '../layers/query'
import servicePage from '../layers/servicePage'
import { projectBox, readView } from '../maps/readMap'
import ServiceFault from '../ServiceFault'
import describe, { attributeTable, keyProperties, multidimensionalInfo, nameOf } from './describe'
import exportImage from './exportImage'
import type { ImageCall } from './ImageCall'
import Imagery from './Imagery'
import identify from './identify'
import legend from './legend'
import measure from './measure'
import type Raster from './Raster'
import rasters from './rasters'
import readRule from './readRule'

/** Image services: grids of values, available as images, as values at a location, or as raw data. */
const endpoints: Endpoints = (server, context) => {
  const { database } = context
  const imagery = new Imagery(database)
  server.addHook('onClose', () => imagery.close())
  const registerOperation = (path: string, handler: (call: ImageCall) => unknown, page?: Page) =>
    registerServiceOperation(
      server,
      context,
      ['ImageServer'],
      path,
      (call) => {
        const name = call.service.raster!
        return handler({ ...call, database, imagery, name, raster: rasters[name] })
      },
      page,
    )

  const getDescription = async ({ service, raster, name }: ImageCall) => {
    const [catalogLayer] = service.layers
    const time = catalogLayer && (await extentsOf(database).getTimeExtent(catalogLayer))
    return describe(service, raster, await imagery.run('statistics', name), time)
  }
  registerOperation('', getDescription, servicePage)
  registerOperation('/info/thumbnail', async (call) => {
    const view = await overviewOf(call.raster)
    return exportImage({ ...call, parameters: { ...view, f: 'image', format: 'png' } })
  })
  registerOperation('/exportImage', exportImage)
  registerOperation('/identify', identify)
  registerOperation('/measure', measure)
  registerOperation('/legend', async ({ service, parameters, name }) => {
    const bandIds = parameters.bandIds?.trim() ? readIds(parameters.bandIds, 'bandIds') : undefined
    return legend(
      nameOf(service),
      await imagery.run('legend', name, { rule: readRule(parameters.renderingRule), bandIds }),
    )
  })
  registerOperation('/keyProperties', ({ raster }) => keyProperties(raster))
  registerOperation('/multiDimensionalInfo', ({ raster }) => ({
    multidimensionalInfo: multidimensionalInfo(raster),
  }))
  registerOperation('/rasterAttributeTable', ({ raster, parameters }) => {
    if (raster.classes && !readRule(parameters.renderingRule)) return attributeTable(raster.classes)
    if (raster.classes || parameters.renderingRule)
      return { objectIdFieldName: 'OBJECTID', fields: [], features: [] }
    throw new ServiceFault(400, 'The values of this service have no attribute table.')
  })
  registerOperation('/query', async ({ service, parameters, reply }) => {
    const [catalogLayer] = service.layers
    if (!catalogLayer) throw new ServiceFault(400, 'The service has no image catalog.')
    const response = await query(database, service, catalogLayer, parameters)
    if (typeof response === 'string') reply.type('application/json; charset=utf-8')
    return response
  })

  /** Parameters for an image of the whole raster. For the whole world, it shows only the part with land. */
  async function overviewOf({ extent, geographic }: Raster): Promise<Parameters> {
    const size = '640,400'
    const isWorld = geographic && extent[2] - extent[0] === 360
    if (isWorld) return { bbox: '-170,-56,180,75', bboxSR: '4326', imageSR: '102100', size }
    const wkid = geographic ? 4326 : 3857
    const view = await readView(database, { bbox: extent.join(), bboxSR: String(wkid), size }, wkid)
    const box = await projectBox(database, view.box, wkid, 3857)
    return { bbox: box!.join(), bboxSR: '102100', imageSR: '102100', size }
  }
}
export default endpoints
