import { coded, objectId, smallInteger, text } from '../fields'
import type Table from '../Table'
import { Random, toDegrees } from '../town'

const lines = [
  [1, 'Автобус'],
  [2, 'Троллейбус'],
  [10, 'Трамвай'],
  [11, 'Электричка'],
] satisfies [number, string][]
const names = [
  'Библиотека',
  'Вокзал',
  'Городской парк',
  'Ёлочная',
  'Театр',
  'Университет',
  'Школа № 10',
  'Южный рынок',
]
const districts = ['Центр', 'Север', 'Заречье', 'Юг']

/** A layer with only Cyrillic names, and with codes that start with other codes. */
const table: Table = {
  name: 'stops',
  geometryType: 'corvaneGeometryPoint',
  fields: [
    objectId,
    text('NAME', 'Название', 60),
    text('DISTRICT', 'Район', 20),
    smallInteger('LINE', 'Вид транспорта', { domain: coded('StopLine', lines) }),
  ],
  *records() {
    const random = new Random(113)
    for (const DISTRICT of districts) {
      for (const NAME of names) {
        yield {
          geometry: {
            type: 'Point',
            coordinates: toDegrees(random.between(-2300, 2300), random.between(-1750, 1750)),
          },
          attributes: { NAME, DISTRICT, LINE: random.pick(lines)[0] },
        }
      }
    }
  },
}
export default table
