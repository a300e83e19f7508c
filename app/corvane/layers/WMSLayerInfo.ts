import type Extent from '../geometry/Extent'

/** A layer of a WMS, as the service describes it. */
export default class WMSLayerInfo {
  readonly declaredClass = 'corvane.layers.WMSLayerInfo'
  name: string
  /** Names of the groups that contain it. In a list of layers, a group's name stands for all of its layers. */
  groups: string[]
  title: string
  description: string
  legendURL: string | null
  /** In degrees. */
  extent: Extent | null
  /** IDs of the coordinate systems that the service draws it in. */
  spatialReferences: number[]
  queryable: boolean
  subLayers: WMSLayerInfo[]

  constructor(info: Partial<Omit<WMSLayerInfo, 'declaredClass'>> & { name: string }) {
    this.name = info.name
    this.groups = info.groups ?? []
    this.title = info.title || info.name
    this.description = info.description ?? ''
    this.legendURL = info.legendURL ?? null
    this.extent = info.extent ?? null
    this.spatialReferences = info.spatialReferences ?? []
    this.queryable = info.queryable ?? false
    this.subLayers = info.subLayers ?? []
  }
}
