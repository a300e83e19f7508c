import { coded, date, globalId, objectId, smallInteger, text, tracking, trackingFields } from '../fields'
import type Table from '../Table'
import { createBlocks, Random, toDegrees } from '../town'

/** The same model number means something else for each type. */
export const furnitureKinds = {
  1: { name: 'Bench', models: ['With backrest', 'Without backrest', 'Around a tree'], capacity: [1, 12] },
  2: { name: 'Trash can', models: ['60 liters', '120 liters', 'With recycling'], capacity: null },
  3: { name: 'Bicycle rack', models: ['Hoops', 'Grid', 'Lockers'], capacity: [2, 60] },
  4: { name: 'Drinking fountain', models: ['For people', 'For people and dogs'], capacity: null },
  5: { name: 'Planter', models: ['Concrete', 'Oak'], capacity: null },
} satisfies Record<number, { name: string; models: string[]; capacity: [number, number] | null }>

const table: Table = {
  name: 'furniture',
  geometryType: 'corvaneGeometryPoint',
  tracking,
  fields: [
    objectId,
    globalId,
    smallInteger('KIND', 'Type', {
      nullable: false,
      defaultValue: 1,
      domain: coded(
        'FurnitureKind',
        Object.entries(furnitureKinds).map(([code, { name }]) => [Number(code), name]),
      ),
    }),
    smallInteger('MODEL', 'Model'),
    smallInteger('PLACES', 'Capacity'),
    text('STATE', 'Condition', 10, {
      defaultValue: 'good',
      domain: coded('FurnitureState', { good: 'Good', worn: 'Worn', broken: 'Broken' }),
    }),
    text('REMARK', 'Remark', 250),
    date('INSPECTED', 'Inspected on'),
    ...trackingFields,
  ],
  *records() {
    const random = new Random(151)
    for (const { zone, west, south } of createBlocks()) {
      const count = zone === 'P' ? 4 : zone.startsWith('B') ? 2 : 0
      for (let i = 0; i < count; i++) {
        const kind = random.pick([1, 2, 3, 4, 5] as const, 0.8)
        const { models, capacity } = furnitureKinds[kind]
        const state = random.pick(['good', 'good', 'worn', 'broken'], 0.7)
        yield {
          geometry: {
            type: 'Point',
            coordinates: toDegrees(
              west + random.integer(14, 106),
              south + (zone === 'P' ? random.integer(14, 106) : 12),
            ),
          },
          attributes: {
            KIND: kind,
            MODEL: random.integer(1, models.length),
            PLACES: capacity && random.integer(capacity[0], capacity[1] / 2),
            STATE: state,
            REMARK: state === 'broken' ? random.pick(['Hit by a car', 'Graffiti', 'Vandalized']) : null,
            INSPECTED: Date.UTC(2025, random.integer(0, 11), random.integer(1, 28), 15),
          },
        }
      }
    }
  },
}
export default table
