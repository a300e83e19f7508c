import createSampleReport, { type Finding } from '../createSampleReport'
import reportTable from '../reportTable'
import type { TableRecord } from '../Table'
import { Random } from '../town'
import streets from './streets'

const findings: Omit<Finding, 'feature'>[] = [
  {
    session: 1,
    layer: 'Streets',
    severity: 3,
    problem: 'Attribute Error',
    notes: 'One-way street, but in the other direction.',
  },
  { session: 2, layer: 'Streets', problem: 'Attribute Error', notes: 'Two lanes, not four.', severity: 4 },
  {
    session: 2,
    layer: 'Streets',
    problem: 'Shape Error',
    notes: 'Now curves around the new square.',
    severity: 2,
  },
  {
    session: 3,
    layer: 'Streets',
    problem: 'Attribute Error',
    severity: 5,
    check: ['Attributes', 'Speed limit doesn’t fit the class'],
  },
]

function* records(): Iterable<TableRecord> {
  const random = new Random(311)
  const features = [...streets.records()]
  for (let i = 0; i < 36; i++) {
    const feature = random.integer(1, features.length)
    const attributes = createSampleReport(random, { ...random.pick(findings), feature })
    yield { geometry: features[feature - 1].geometry, attributes }
  }
}

export default reportTable('review_lines', 'corvaneGeometryPolyline', records)
