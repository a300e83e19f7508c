import createDistanceFunction from 'corvane/geometry/createDistanceFunction'
import type Geometry from 'corvane/geometry/Geometry'
import type Graphic from 'corvane/graphic'
import { fieldsToRead } from 'rules/fields/getCodedValueName'
import { createBuffer } from './buffers'
import FeatureTab, { type FoundFeature } from './FeatureTab'
import type Source from './Source'

/** Fractions of the maximum distance to search one after the other, because there is usually something nearby. */
const steps = [1 / 16, 1 / 4, 1]
/**
 * The fraction of the searched distance within which no feature can be missed, because the outline of the searched area
 * is only approximate.
 */
const reliableFraction = 0.99

/** Shows the feature of each layer that is nearest to the incident. */
export default class ClosestInfo extends FeatureTab {
  updateForIncident({ geometry }: Graphic): void {
    this.search(async (source, signal) => {
      const nearest = await this.findNearest(source, geometry as Geometry, signal)
      return nearest ? [nearest] : []
    })
  }

  private async findNearest(
    source: Source,
    geometry: Geometry,
    signal: AbortSignal,
  ): Promise<FoundFeature | null> {
    const { distanceUnits, distanceSettings, maxDistance } = this.parent.config
    const unit = distanceSettings[distanceUnits]
    const distanceTo = createDistanceFunction(geometry, unit)
    const query = { outFields: fieldsToRead(this.fieldsOf(source), source.layer), returnGeometry: true }
    let nearest = null as FoundFeature | null
    for (const step of steps) {
      const area = await createBuffer(geometry, maxDistance * step, unit, signal)
      if (!area) break
      for await (const features of source.read(area, query, signal))
        for (const feature of features) {
          const distance = distanceTo(feature.geometry as Geometry)
          if (!nearest || distance < nearest.distance) nearest = { feature, source, distance }
          if (!distance) return nearest
        }
      if (nearest && nearest.distance <= maxDistance * step * reliableFraction) break
    }
    return nearest
  }
}
