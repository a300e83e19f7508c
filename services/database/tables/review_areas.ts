import createSampleReport, { type Finding } from '../createSampleReport'
import reportTable from '../reportTable'
import type { TableRecord } from '../Table'
import { Random } from '../town'
import greenery from './greenery'
import parcels from './parcels'

const overlap: Omit<Finding, 'feature'> = {
  session: 3,
  layer: 'Parcels',
  problem: 'Shape Error',
  severity: 2,
  check: ['Geometry', 'Overlaps its neighbor'],
}
const noOwner: Omit<Finding, 'feature'> = {
  session: 3,
  layer: 'Parcels',
  problem: 'Attribute Error',
  severity: 4,
  check: ['Attributes', 'Owner isn’t in the register'],
}
const replantedBed: Omit<Finding, 'feature'> = {
  session: 1,
  layer: 'Greenery',
  severity: 5,
  problem: 'Attribute Error',
  notes: 'Now planted with shrubs.',
}

function* records(): Iterable<TableRecord> {
  const random = new Random(313)
  const features = { Parcels: [...parcels.records()], Greenery: [...greenery.records()] }
  for (let i = 0; i < 58; i++) {
    const finding = random.pick([overlap, noOwner, replantedBed])
    const list = features[finding.layer as keyof typeof features]
    const feature = random.integer(1, list.length)
    const attributes = createSampleReport(random, { ...finding, feature })
    yield { geometry: list[feature - 1].geometry, attributes }
  }
}

export default reportTable('review_areas', 'corvaneGeometryPolygon', records)
