import { dayBeginningAt, isDateString, parseDate, subtractDay } from './days'
import type { FieldKind, FilterField, FilterPart, FilterSet, FilterValue, ParseError } from './FilterObject'

export interface ParseContext {
  isHosted: boolean
  /** Finds a field by its name, in upper or lower case. */
  findField(name: string): FilterField | undefined
}

/** A clause without its quoted texts and names, so that words and signs in these aren't mistaken for parts of it. */
interface MaskedClause {
  text: string
  literals: string[]
}

/** Replaces the content of each quoted text or name with its number: NAME = '#0#'. */
function maskLiterals(clause: string): MaskedClause {
  const literals: string[] = []
  const text = clause.replace(
    /"((?:[^"]|"")*)"|N?'((?:[^']|'')*)'/g,
    (match, name?: string, content = '') => {
      literals.push(name ?? content.replaceAll("''", "'"))
      const quote = match.at(-1)!
      return `${quote}#${literals.length - 1}#${quote}`
    },
  )
  if (text.replace(/'#\d+#'/g, '').includes("'"))
    throw new Error('The clause has an unclosed quotation mark.')
  return { text, literals }
}

function restoreLiterals(text: string, literals: string[]): string {
  return text.replace(/(["'])#(\d+)#\1/g, (_, quote: string, index: string) => {
    const content = literals[Number(index)]!
    return quote === '"' ? `"${content}"` : `'${content.replaceAll("'", "''")}'`
  })
}

/** Splits a clause at a word outside parentheses. The AND of a BETWEEN doesn't count. */
export function split(text: string, word: 'AND' | 'OR'): string[] {
  const pieces: string[] = []
  let [depth, start, isRange] = [0, 0, false]
  for (const match of text.matchAll(/[()]|\b(?:AND|OR|BETWEEN)\b/gi)) {
    const token = match[0].toUpperCase()
    if (token === '(') depth++
    else if (token === ')') depth--
    else if (depth > 0) continue
    else if (token === 'BETWEEN') isRange = true
    else if (token === 'AND' && isRange) isRange = false
    else if (token === word) {
      pieces.push(text.slice(start, match.index))
      start = match.index + token.length
    }
  }
  return [...pieces, text.slice(start)].map((piece) => piece.trim())
}

/** Splits at OR first, because AND binds more tightly, as in SQL. */
function splitOnce(text: string): { parts: string[]; logicalOperator: 'AND' | 'OR' } {
  const alternatives = split(text, 'OR')
  if (alternatives.length > 1) return { parts: alternatives, logicalOperator: 'OR' }
  return { parts: split(text, 'AND'), logicalOperator: 'AND' }
}

/** Removes parentheses around the whole text. */
function unwrap(text: string): string {
  const trimmed = text.trim()
  if (!trimmed.startsWith('(') || !trimmed.endsWith(')')) return trimmed
  let depth = 0
  for (const [index, character] of [...trimmed].entries()) {
    if (character === '(') depth++
    if (character === ')') depth--
    if (depth === 0 && index < trimmed.length - 1) return trimmed
  }
  return unwrap(trimmed.slice(1, -1))
}

/** Converts a clause to comparisons and sets of them. Those that can't be read have an `error`. */
export function parseClause(
  clause: string,
  context: ParseContext,
): { parts: (FilterPart | FilterSet)[]; logicalOperator: 'AND' | 'OR' } {
  const { text, literals } = maskLiterals(clause)
  const { parts, logicalOperator } = splitOnce(unwrap(text))
  const parse = (piece: string) => parseComparison(unwrap(piece), literals, context)
  return {
    logicalOperator,
    parts: parts.map((piece) => {
      const inner = splitOnce(unwrap(piece))
      if (inner.parts.length === 1) return parse(piece)
      return {
        logicalOperator: inner.logicalOperator,
        parts: inner.parts.map(parse),
        expr: restoreLiterals(unwrap(piece), literals),
      }
    }),
  }
}

class UnreadableError extends Error {
  constructor(
    readonly code: ParseError['code'],
    message: string,
  ) {
    super(message)
  }
}

const operatorsBySign: Record<string, Record<FieldKind, string | undefined>> = {
  '=': { string: 'Is', number: 'Is', date: 'IsOn' },
  '<>': { string: 'IsNot', number: 'IsNot', date: 'IsNotOn' },
  '<': { string: undefined, number: 'IsLessThan', date: 'IsBefore' },
  '>': { string: undefined, number: 'IsGreaterThan', date: 'IsAfter' },
  '<=': { string: undefined, number: 'IsAtMost', date: undefined },
  '>=': { string: undefined, number: 'IsAtLeast', date: undefined },
}

function parseComparison(text: string, literals: string[], context: ParseContext): FilterPart {
  const part: FilterPart = {
    fieldObj: { name: '', shortType: 'string' },
    operator: '',
    valueObj: { isValid: true, type: 'value' },
    interactiveObj: '',
    caseSensitive: false,
    expr: restoreLiterals(text, literals),
  }
  try {
    readComparison(part, text, literals, context)
  } catch (error) {
    if (!(error instanceof UnreadableError)) throw error
    part.error = { code: error.code, msg: error.message }
  }
  const { value, value1 } = part.valueObj
  if ([value, value1].some((entry) => typeof entry === 'string' && /^\{.*\}$/.test(entry)))
    part.isInteractive = true
  return part
}

function readComparison(part: FilterPart, clause: string, literals: string[], context: ParseContext): void {
  // If upper and lower case don't matter, both sides of the comparison are converted to upper case.
  const upperMatch =
    /^UPPER\(\s*("[^"]+"|[^()\s]+)\s*\)\s+((?:NOT\s+)?LIKE)\s+UPPER\(\s*('#\d+#')\s*\)$/i.exec(clause)
  const text = upperMatch ? `${upperMatch[1]} ${upperMatch[2]} ${upperMatch[3]}` : clause
  const [, name, rest] = /^("[^"]+"|[^\s<>=!]+)\s*(.*)$/s.exec(text) ?? ['', '', '']
  const field = context.findField(restoreLiterals(name!, literals))
  if (!field) throw new UnreadableError(1, `unknown field name (${name})`)
  const { shortType: kind } = field
  part.fieldObj = {
    name: field.name,
    label: field.label,
    shortType: kind,
    ...(field.type ? { type: field.type } : {}),
  }
  const setOperator = (suffix: string) => {
    part.operator = `${kind}Operator${suffix}`
  }

  if (/^is\s+null$/i.test(rest!)) {
    setOperator('IsBlank')
    part.valueObj.value = null
    return
  }
  if (/^is\s+not\s+null$/i.test(rest!)) {
    setOperator('IsNotBlank')
    part.valueObj.value = null
    return
  }
  const likeMatch = /^(not\s+)?like\b\s*(.*)$/is.exec(rest!)
  if (likeMatch) {
    if (kind !== 'string') throw new UnreadableError(3, `operator (like) not supported for ${kind}`)
    part.caseSensitive = !upperMatch && !context.isHosted
    readPattern(part, likeMatch[2]!, !!likeMatch[1], literals)
    return
  }
  const rangeMatch = /^(not\s+)?between\s+(.*)$/is.exec(rest!)
  if (rangeMatch) {
    const keyword = rangeMatch[1] ? 'NOT BETWEEN' : 'BETWEEN'
    if (kind === 'string') throw new UnreadableError(3, `string field not supported for ${keyword}`)
    const bounds = rangeMatch[2]!.split(/\s+and\s+/i)
    if (bounds.length !== 2) throw new UnreadableError(3, `missing AND operator for ${keyword}`)
    readRange(part, bounds as [string, string], !!rangeMatch[1], literals, context)
    return
  }
  const comparisonMatch = /^(<>|<=|>=|=|<|>)\s*(.*)$/s.exec(rest!)
  if (!comparisonMatch) throw new UnreadableError(2, `unknown operator (${rest!.toLowerCase()})`)
  const [, sign, operand] = comparisonMatch as unknown as [string, string, string]
  const suffix = operatorsBySign[sign]![kind]
  if (!suffix) throw new UnreadableError(3, `operator (${sign}) not supported for ${kind}`)
  setOperator(suffix)
  const value = readOperand(operand, kind, literals, context)
  // The clause for "after a day" compares with the start of the next day.
  if (value instanceof Date)
    part.valueObj.value = (suffix === 'IsAfter' ? subtractDay(value) : value).toDateString()
  else Object.assign(part.valueObj, value)
}

function readPattern(part: FilterPart, operand: string, isNot: boolean, literals: string[]): void {
  const index = /^'#(\d+)#'$/.exec(operand.trim())?.[1]
  const pattern = index === undefined ? undefined : literals[Number(index)]!
  const keyword = isNot ? 'NOT LIKE' : 'LIKE'
  const unsupported = new UnreadableError(3, `value (${pattern ?? operand}) not supported for ${keyword}`)
  if (pattern === undefined) throw unsupported
  const [hasLeadingWildcard, hasTrailingWildcard] = [
    pattern.startsWith('%'),
    pattern.length > 1 && pattern.endsWith('%'),
  ]
  const suffix =
    hasLeadingWildcard && hasTrailingWildcard
      ? 'Contains'
      : hasLeadingWildcard
        ? 'EndsWith'
        : hasTrailingWildcard
          ? 'StartsWith'
          : undefined
  if (!suffix || (isNot && suffix !== 'Contains')) throw unsupported
  part.operator = `stringOperator${isNot ? 'DoesNotContain' : suffix}`
  part.valueObj.value = pattern.slice(hasLeadingWildcard ? 1 : 0, hasTrailingWildcard ? -1 : undefined)
}

function readRange(
  part: FilterPart,
  bounds: [string, string],
  isNot: boolean,
  literals: string[],
  context: ParseContext,
): void {
  const { shortType: kind } = part.fieldObj
  const [from, to] = bounds.map((bound) => readOperand(bound, kind, literals, context)) as [Operand, Operand]
  const not = isNot ? 'Not' : ''
  if (!(from instanceof Date) || !(to instanceof Date)) {
    part.operator = `${kind}OperatorIs${not}Between`
    part.valueObj.value1 = from instanceof Date ? from.toDateString() : from.value
    part.valueObj.value2 = to instanceof Date ? to.toDateString() : to.value
    return
  }
  const last = subtractDay(to)
  if (last.getTime() === from.getTime()) {
    part.operator = `dateOperatorIs${not}On`
    part.valueObj.value = from.toDateString()
    return
  }
  part.operator = `dateOperatorIs${not}Between`
  part.valueObj.value1 = from.toDateString()
  part.valueObj.value2 = last.toDateString()
}

/** A date is the start of a day. */
type Operand = Date | Pick<FilterValue, 'value' | 'type' | 'label'>

/** A literal of the field's kind, a placeholder, or the name of another field. */
function readOperand(
  operand: string,
  kind: FieldKind,
  literals: string[],
  { findField }: ParseContext,
): Operand {
  const text = operand.trim().replace(/^(timestamp|date)\s+(?=')/i, '')
  const index = /^'#(\d+)#'$/.exec(text)?.[1]
  const literal = index === undefined ? undefined : literals[Number(index)]!
  const unquoted = literal ?? text
  if (/^\{.*\}$/.test(unquoted)) return { value: unquoted }
  if (literal !== undefined) {
    if (kind === 'string') return { value: literal }
    // A time within a day can't be shown as a day, because that would change the filter.
    const day = kind === 'date' && isDateString(literal) ? dayBeginningAt(parseDate(literal)) : null
    if (day) return day
    throw new UnreadableError(3, `value (${literal}) not supported for ${kind}`)
  }
  if (kind === 'number' && text !== '' && !Number.isNaN(Number(text))) return { value: Number(text) }
  const field = findField(restoreLiterals(text, literals))
  if (!field) throw new UnreadableError(1, `unknown field name (${text})`)
  return { value: field.name, type: 'field', label: field.label }
}
