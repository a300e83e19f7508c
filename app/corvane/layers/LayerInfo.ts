import createGroupFinder from 'rules/layers/groups'

export interface LayerInfoJSON {
  id: number
  name: string
  parentLayerId?: number
  subLayerIds?: number[] | null
  defaultVisibility?: boolean
  minScale?: number
  maxScale?: number
  type?: string
  geometryType?: string
}

/** A sublayer, as a map service describes it in its list of layers. */
export default class LayerInfo {
  readonly declaredClass: string = 'corvane.layers.LayerInfo'
  id: number
  name: string
  /** -1 at the top of the tree. */
  parentLayerId: number
  /** Null if the layer isn't a group. */
  subLayerIds: number[] | null
  defaultVisibility: boolean
  minScale: number
  maxScale: number
  type?: string
  geometryType?: string

  constructor(json: LayerInfoJSON) {
    this.id = json.id
    this.name = json.name
    this.parentLayerId = json.parentLayerId ?? -1
    this.subLayerIds = json.subLayerIds?.length ? [...json.subLayerIds] : null
    this.defaultVisibility = json.defaultVisibility ?? true
    this.minScale = json.minScale ?? 0
    this.maxScale = json.maxScale ?? 0
    if (json.type != null) this.type = json.type
    if (json.geometryType != null) this.geometryType = json.geometryType
  }

  toJson(): LayerInfoJSON {
    const {
      id,
      name,
      parentLayerId,
      subLayerIds,
      defaultVisibility,
      minScale,
      maxScale,
      type,
      geometryType,
    } = this
    return {
      id,
      name,
      parentLayerId,
      subLayerIds,
      defaultVisibility,
      minScale,
      maxScale,
      ...(type != null && { type }),
      ...(geometryType != null && { geometryType }),
    }
  }
}

/** The IDs of the layers that are visible: they are on, and so are all groups above them. Groups aren't included. */
export function getVisibleLayerIds(
  infos: LayerInfo[],
  isOn = (info: LayerInfo) => info.defaultVisibility,
): number[] {
  const withAncestors = createGroupFinder(infos)
  return infos.filter((info) => !info.subLayerIds && withAncestors(info).every(isOn)).map(({ id }) => id)
}
