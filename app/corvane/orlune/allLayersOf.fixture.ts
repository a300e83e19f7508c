import { vi } from 'vitest'
import type { WebMapResponse } from './webMap/createMap'

/** On a busy machine layers come late; only those that are meant to may be missing. */
export default async function allLayersOf({ itemInfo, errors }: WebMapResponse): Promise<void> {
  const { baseMap, operationalLayers = [] } = itemInfo.itemData
  const entries = [...(baseMap?.baseMapLayers ?? []), ...operationalLayers]
  const late = errors.filter(({ id, error }) => {
    const url = entries.find((entry) => entry.id === id)?.url
    return error.message.includes('not responded yet') && !url?.includes('/switch/')
  })
  // Those that have come leave the list.
  await vi.waitUntil(() => !late.some((failure) => errors.includes(failure)))
}
