import distancesFrom from 'corvane/geometry/distancesFrom'
import type Geometry from 'corvane/geometry/Geometry'
import type Polygon from 'corvane/geometry/Polygon'
import type Graphic from 'corvane/graphic'
import { fieldsToRead } from 'rules/fields/codeName'
import CSVUtils from '../CSVUtils'
import FeatureTab, { type Found } from './FeatureTab'
import type Source from './Source'

/** All features in the buffer, the nearest first. */
export default class ProximityInfo extends FeatureTab {
  updateForIncident({ geometry }: Graphic, buffer: Graphic | null): void {
    if (!buffer) {
      this.askForBuffer()
      return
    }
    this.search(
      (source, signal) => this.all(source, geometry as Geometry, buffer.geometry as Polygon, signal),
      (found) => found.sort((a, b) => a.distance - b.distance),
    )
  }

  private async all(source: Source, place: Geometry, area: Polygon, signal: AbortSignal): Promise<Found[]> {
    const { distanceUnits, distanceSettings } = this.parent.config
    const distanceTo = distancesFrom(place, distanceSettings[distanceUnits])
    const outFields = this.parent.exportsAll ? ['*'] : fieldsToRead(this.fieldsOf(source), source.layer)
    const found: Found[] = []
    for await (const features of source.read(area, { outFields, returnGeometry: true }, signal))
      for (const feature of features)
        found.push({ feature, source, distance: distanceTo(feature.geometry as Geometry) })
    return found
  }

  protected override leadingColumns(found: Found[]): HTMLElement[] {
    const column = this.part('div', 'col')
    column.append(this.downloadButton(found, () => this._exportToCSV(found)))
    return [column]
  }

  /** Returns false and creates no file if the list is empty. */
  _exportToCSV(found: Found[]): boolean {
    const [first] = found
    if (!first) return false
    const all = this.parent.exportsAll
    const records = found.map(({ feature, source, distance: DISTANCE }) => {
      const { DISTANCE: _, ...attributes } = feature.attributes
      if (all) return { ...attributes, DISTANCE }
      const fields = this.fieldsOf(source).filter((name) => name !== 'DISTANCE')
      return { DISTANCE, ...Object.fromEntries(fields.map((name) => [name, attributes[name]])) }
    })
    CSVUtils.exportCSV(this.parent.exportName(this.tab), records, Object.keys(records[0]!))
    return true
  }
}
