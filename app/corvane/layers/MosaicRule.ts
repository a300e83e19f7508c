import Point from '../geometry/Point'
import DimensionalDefinition, { type DimensionalDefinitionJSON } from './DimensionalDefinition'
import withoutNulls from './imageService/withoutNulls'

export interface MosaicRuleJSON {
  mosaicMethod?: string
  mosaicOperation?: string
  where?: string | null
  sortField?: string | null
  sortValue?: unknown
  ascending?: boolean
  lockRasterIds?: number[] | null
  viewpoint?: object | null
  fids?: number[] | null
  multidimensionalDefinition?: DimensionalDefinitionJSON[] | null
}

type Options = MosaicRuleJSON & {
  method?: string | null
  operation?: string | null
  objectIds?: number[] | null
}

/** How a service selects and combines overlapping images. */
export default class MosaicRule {
  static readonly METHOD_NONE = 'corvaneMosaicNone'
  static readonly METHOD_CENTER = 'corvaneMosaicCenter'
  static readonly METHOD_NADIR = 'corvaneMosaicNadir'
  static readonly METHOD_VIEWPOINT = 'corvaneMosaicViewpoint'
  static readonly METHOD_ATTRIBUTE = 'corvaneMosaicAttribute'
  static readonly METHOD_LOCKRASTER = 'corvaneMosaicLockRaster'
  static readonly METHOD_NORTHWEST = 'corvaneMosaicNorthwest'
  static readonly METHOD_SEAMLINE = 'corvaneMosaicSeamline'
  static readonly OPERATION_FIRST = 'MT_FIRST'
  static readonly OPERATION_LAST = 'MT_LAST'
  static readonly OPERATION_MIN = 'MT_MIN'
  static readonly OPERATION_MAX = 'MT_MAX'
  static readonly OPERATION_MEAN = 'MT_MEAN'
  static readonly OPERATION_BLEND = 'MT_BLEND'
  static readonly OPERATION_SUM = 'MT_SUM'

  readonly declaredClass = 'corvane.layers.MosaicRule'
  method: string | null = null
  /** Filters the items of the catalog. */
  where: string | null = null
  sortField: string | null = null
  /** Items with a value close to this one come first. */
  sortValue: unknown = null
  ascending = false
  lockRasterIds: number[] | null = null
  viewpoint: Point | null = null
  /** If set, only these items are used. */
  objectIds: number[] | null = null
  operation: string | null = null
  multidimensionalDefinition: (DimensionalDefinition | DimensionalDefinitionJSON)[] = []

  constructor(record?: Options | MosaicRule | null) {
    if (!record || typeof record !== 'object') return
    const { mosaicMethod, mosaicOperation, fids, declaredClass, ...members } = record as Options & {
      declaredClass?: string
    }
    const method = mosaicMethod ?? members.method
    const operation = mosaicOperation ?? members.operation
    Object.assign(this, members, {
      method: method ? methodOf(method) : null,
      operation: operation ? operationOf(operation) : null,
      objectIds: fids ?? members.objectIds ?? null,
      viewpoint: members.viewpoint ? new Point(members.viewpoint as never) : null,
      multidimensionalDefinition: [...(members.multidimensionalDefinition ?? [])],
    })
  }

  toJson(): MosaicRuleJSON {
    const { multidimensionalDefinition: definitions } = this
    return withoutNulls({
      mosaicMethod: this.method,
      where: this.where,
      sortField: this.sortField,
      sortValue: this.sortValue,
      ascending: this.ascending,
      lockRasterIds: this.lockRasterIds,
      viewpoint: this.viewpoint?.toJson(),
      fids: this.objectIds,
      mosaicOperation: this.operation,
      multidimensionalDefinition: definitions.length
        ? definitions.map((entry) => (entry instanceof DimensionalDefinition ? entry.toJson() : entry))
        : null,
    }) as MosaicRuleJSON
  }
}

const methods: Record<string, string> = {
  center: MosaicRule.METHOD_CENTER,
  nadir: MosaicRule.METHOD_NADIR,
  viewpoint: MosaicRule.METHOD_VIEWPOINT,
  byattribute: MosaicRule.METHOD_ATTRIBUTE,
  lockraster: MosaicRule.METHOD_LOCKRASTER,
  northwest: MosaicRule.METHOD_NORTHWEST,
  seamline: MosaicRule.METHOD_SEAMLINE,
}

/** Services describe their own methods in plain words, such as "NorthWest". */
function methodOf(name: string): string {
  return /^corvane/i.test(name) ? name : (methods[name.toLowerCase()] ?? MosaicRule.METHOD_NONE)
}

const operations = ['FIRST', 'LAST', 'MIN', 'MAX', 'MEAN', 'BLEND', 'SUM']

function operationOf(name: string): string | null {
  if (/^MT_/i.test(name)) return name
  return operations.includes(name.toUpperCase()) ? `MT_${name.toUpperCase()}` : null
}
