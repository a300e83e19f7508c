import ServiceFault from '../ServiceFault'
import { formats } from './grids'
import { type Operation, readNumber } from './Operation'
import { readSpatialReference } from './references'

/** Writes coordinates as texts such as "18S UJ 23480 06470". */
export const toGeoCoordinateString: Operation = async (database, parameters) => {
  const coordinates = readList<number[]>(parameters.coordinates, 'coordinates')
  if (!coordinates.every((pair) => Number.isFinite(pair?.[0]) && Number.isFinite(pair[1]))) {
    throw new ServiceFault(400, 'The parameter "coordinates" must contain pairs of numbers.')
  }
  const format = formatOf(parameters.conversionType)
  const reference = await readSpatialReference(database, parameters.sr)
  const positions = await transform(database, coordinates, reference.srid, 4326)
  const digits = parameters.numOfDigits
    ? Math.min(10, Math.max(0, Math.trunc(readNumber(parameters, 'numOfDigits'))))
    : undefined
  const hasSpaces = parameters.addSpaces ? parameters.addSpaces.toLowerCase() === 'true' : undefined
  return {
    strings: positions.map(([longitude, latitude]) =>
      format.write(wrap(longitude), latitude, { digits, hasSpaces }),
    ),
  }
}

/** Reads coordinates from texts such as "18S UJ 23480 06470". */
export const fromGeoCoordinateString: Operation = async (database, parameters) => {
  const strings = readList<string>(parameters.strings, 'strings')
  const format = formatOf(parameters.conversionType)
  const reference = await readSpatialReference(database, parameters.sr)
  const positions = strings.map((text) => {
    const position = format.read(String(text).trim().toUpperCase())
    if (!position?.every(Number.isFinite)) {
      throw new ServiceFault(
        400,
        `"${String(text).slice(0, 40)}" can't be read as ${parameters.conversionType}.`,
      )
    }
    return position
  })
  return { coordinates: await transform(database, positions, 4326, reference.srid) }
}

async function transform(database: Parameters<Operation>[0], points: number[][], from: number, to: number) {
  if (from === to) return points
  const rows = await database.compute<{ x: number; y: number }>(
    `SELECT ST_X(point) AS x, ST_Y(point) AS y FROM (SELECT index,
        ST_Transform(ST_SetSRID(ST_MakePoint((value->>0)::float8, (value->>1)::float8), $2::int), $3::int) AS point
      FROM jsonb_array_elements($1::text::jsonb) WITH ORDINALITY AS list(value, index)) AS points ORDER BY index`,
    [JSON.stringify(points), from, to],
  )
  return rows.map(({ x, y }) => [x, y])
}

function formatOf(type: string | undefined) {
  const name = (type ?? 'MGRS').toUpperCase()
  if (!Object.hasOwn(formats, name)) throw new ServiceFault(400, `There is no conversion type "${type}".`)
  return formats[name]
}

function readList<T>(text: string | undefined, name: string): T[] {
  try {
    const list = JSON.parse(text ?? '')
    if (Array.isArray(list)) return list
  } catch {}
  throw new ServiceFault(400, `The parameter "${name}" is not a list in JSON.`)
}

function wrap(longitude: number): number {
  return ((((longitude + 180) % 360) + 360) % 360) - 180
}
