import createDistanceFunction from 'corvane/geometry/createDistanceFunction'
import type Geometry from 'corvane/geometry/Geometry'
import type Polygon from 'corvane/geometry/Polygon'
import type Graphic from 'corvane/graphic'
import { fieldsToRead } from 'rules/fields/getCodedValueName'
import CSVUtils from '../CSVUtils'
import FeatureTab, { type FoundFeature } from './FeatureTab'
import type Source from './Source'

/** All features in the buffer, the nearest first. */
export default class ProximityInfo extends FeatureTab {
  updateForIncident({ geometry }: Graphic, buffer: Graphic | null): void {
    if (!buffer) {
      this.askForBuffer()
      return
    }
    this.search(
      (source, signal) => this.findAll(source, geometry as Geometry, buffer.geometry as Polygon, signal),
      (found) => found.sort((a, b) => a.distance - b.distance),
    )
  }

  private async findAll(
    source: Source,
    geometry: Geometry,
    area: Polygon,
    signal: AbortSignal,
  ): Promise<FoundFeature[]> {
    const { distanceUnits, distanceSettings } = this.parent.config
    const distanceTo = createDistanceFunction(geometry, distanceSettings[distanceUnits])
    const outFields = this.parent.exportsAllFields ? ['*'] : fieldsToRead(this.fieldsOf(source), source.layer)
    const found: FoundFeature[] = []
    for await (const features of source.read(area, { outFields, returnGeometry: true }, signal))
      for (const feature of features)
        found.push({ feature, source, distance: distanceTo(feature.geometry as Geometry) })
    return found
  }

  protected override createLeadingColumns(found: FoundFeature[]): HTMLElement[] {
    const column = this.makeElement('div', 'col')
    column.append(this.createDownloadButton(found, () => this._exportToCSV(found)))
    return [column]
  }

  /** Returns false and creates no file if the list is empty. */
  _exportToCSV(found: FoundFeature[]): boolean {
    const [first] = found
    if (!first) return false
    const hasAllFields = this.parent.exportsAllFields
    const records = found.map(({ feature, source, distance: DISTANCE }) => {
      const { DISTANCE: _, ...attributes } = feature.attributes
      if (hasAllFields) return { ...attributes, DISTANCE }
      const fields = this.fieldsOf(source).filter((name) => name !== 'DISTANCE')
      return { DISTANCE, ...Object.fromEntries(fields.map((name) => [name, attributes[name]])) }
    })
    CSVUtils.exportCSV(this.parent.exportName(this.tab), records, Object.keys(records[0]!))
    return true
  }
}
