import queryRegistry from './registry.mjs'

/**
 * Projection methods that the page's library misreads in descriptions (WKT), although it supports their definitions:
 * oblique and polar ones, and those that count toward the south.
 */
const misreadMethods = [
  1028, 1041, 1042, 1043, 9803, 9804, 9805, 9808, 9810, 9811, 9812, 9815, 9819, 9829, 9835,
]

/**
 * The names for each datum in descriptions (WKT), after the ID of its geographic system with the Greenwich meridian. A
 * star marks names of whole systems that can't be computed from their descriptions. Names are in lowercase, without
 * spaces and punctuation. Systems with unknown IDs are left out.
 */
export default function systemNames(isKnown) {
  const greenwichSystems = new Map(
    queryRegistry(`SELECT source_crs_code, target_crs_code FROM other_transformation
      WHERE method_code = 9601 AND auth_name = 'EPSG' AND deprecated = 0`),
  )
  const replacements = readReplacements()
  const idsByName = new Map()
  const add = (id, name) => {
    if (name && isKnown(id) && !idsByName.has(name)) idsByName.set(name, id)
  }
  const geographic =
    queryRegistry(`SELECT c.code, ${selectNames('c', 'geodetic_crs')}, ${selectNames('d', 'geodetic_datum')}
    FROM geodetic_crs c JOIN geodetic_datum d ON d.auth_name = datum_auth_name AND d.code = datum_code
    WHERE c.auth_name = 'EPSG' AND c.type = 'geographic 2D'
    ORDER BY c.deprecated, d.prime_meridian_code <> 8901, CAST(c.code AS INTEGER)`)
  // A system's own name takes precedence over that of its datum, which others share.
  for (const part of [1, 2])
    for (const [id, ...texts] of geographic)
      for (const name of texts[part - 1].split('|'))
        add(greenwichSystems.get(id) ?? replacements.get(id) ?? id, normalize(name))
  const projected = queryRegistry(`SELECT p.code, ${selectNames('p', 'projected_crs')} FROM projected_crs p
    JOIN conversion_table k ON k.auth_name = conversion_auth_name AND k.code = conversion_code
    WHERE p.auth_name = 'EPSG' AND method_code IN (${misreadMethods}) ORDER BY p.deprecated, CAST(p.code AS INTEGER)`)
  for (const [id, texts] of projected) for (const name of texts.split('|')) add(id, `*${normalize(name)}`)
  const lines = new Map()
  for (const [name, id] of idsByName) lines.set(id, `${lines.get(id) ?? id} ${name}`)
  return [...lines.values()]
}

/** Systems that have been replaced in the register, if only the replacement has a transformation. */
function readReplacements() {
  return new Map(
    queryRegistry(`SELECT deprecated_code, max(replacement_code) FROM deprecation
      WHERE table_name = 'geodetic_crs' AND deprecated_auth_name = 'EPSG' AND NOT EXISTS (
        SELECT 1 FROM helmert_transformation_table h WHERE h.auth_name = 'EPSG' AND h.deprecated = 0
        AND source_crs_code = deprecated_code)
      GROUP BY 1 HAVING count(*) = 1`),
  )
}

const selectNames = (
  table,
  kind,
) => `${table}.name || coalesce((SELECT '|' || group_concat(alt_name, '|') FROM alias_name a
  WHERE a.table_name = '${kind}' AND a.auth_name = ${table}.auth_name AND a.code = ${table}.code AND source = 'ESRI'), '')`

function normalize(name) {
  return name
    .replace(/^(GCS|D)_/, '')
    .replace(/[^a-z0-9]/gi, '')
    .toLowerCase()
}
