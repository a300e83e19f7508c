/**
 * Only words can be names without quotation marks: "2024 > 5" would compare two numbers. Some servers compute a column
 * such as "SHAPE.STArea()", and wouldn't do that for a name in quotation marks.
 */
export default function nameInClause(name: string): string {
  const isWord = /^[\p{L}_][\p{L}\d_$.]*(\(\))?$/u.test(name) && !keywords.test(name)
  return isWord ? name : `"${name.replaceAll('"', '""')}"`
}

/** A table with a column for each state can have a column "OR". */
const keywords = /^(and|between|current_(date|timestamp)|in|is|like|not|null|or)$/i
