/**
 * Only words can be names without quotation marks: "2024 > 5" would compare two numbers. Some servers compute a column
 * such as "SHAPE.STArea()", and wouldn't do that for a name in quotation marks.
 */
export default function nameInClause(name: string): string {
  return /^[\p{L}_][\p{L}\d_$.]*(\(\))?$/u.test(name) ? name : `"${name.replaceAll('"', '""')}"`
}
