import { vi } from 'vitest'
import type { WebMapResponse } from './webMap/createMap'

/** Waits for layers that load late because the machine is busy. Only those that are meant to fail may be missing. */
export default async function waitForAllLayers({ itemInfo, errors }: WebMapResponse): Promise<void> {
  const { baseMap, operationalLayers = [] } = itemInfo.itemData
  const entries = [...(baseMap?.baseMapLayers ?? []), ...operationalLayers]
  const late = errors.filter(({ id, error }) => {
    const url = entries.find((entry) => entry.id === id)?.url
    return error.message.includes('not responded yet') && !url?.includes('/switch/')
  })
  // Layers that have loaded are removed from `errors`.
  await vi.waitUntil(() => !late.some((failure) => errors.includes(failure)))
}
