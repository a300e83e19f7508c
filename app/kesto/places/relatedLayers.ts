import describeRecords from 'corvane/layers/features/describeRecords'
import type { LayerDefinitionJSON } from 'corvane/layers/features/description'
import { relatedUrl } from 'corvane/tasks/ownWords'
import { placeOf } from './layerDetails'

export interface RelatedLayers {
  /** The address of the service, with a slash at its end. */
  baseURL: string
  layer: LayerDefinitionJSON
  related: { relationShipId: number; name: string; layerId: number; description: LayerDefinitionJSON }[]
}

/** Describes a layer, and the layers and tables to which its relationships lead; those that don't answer are left out. */
export default async function relatedLayers(url: string, signal: AbortSignal): Promise<RelatedLayers> {
  const { baseURL } = placeOf(url)
  const layer = await describeRecords(url, { signal })
  const related = await Promise.all(
    (layer.relationships ?? []).map(async ({ id: relationShipId, name, relatedTableId }) => {
      try {
        const description = await describeRecords(relatedUrl(url, relationShipId), { signal })
        return [{ relationShipId, name, layerId: description.id ?? relatedTableId, description }]
      } catch (error) {
        if (!signal.aborted) console.warn(`What belongs to "${name}" can't be offered.`, error)
        return []
      }
    }),
  )
  return { baseURL, layer, related: related.flat() }
}
