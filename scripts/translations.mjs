// Lists the texts that a translation lacks, and adds translations:
//     node scripts/translations.mjs list de > de.txt
//     node scripts/translations.mjs take de done.txt de.txt
// "list" prints numbered English texts: new ones, and translated ones that have changed since or were committed later,
// with a note. "take" reads lines of "number <tab> text" from done.txt, for the list in de.txt.
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'

const [, , command, locale, file, listFile] = process.argv
if (!['list', 'take'].includes(command) || !/^[a-z]{2}(-[a-z]{2})?$/.test(locale ?? '')) {
  console.error('node scripts/translations.mjs list|take LOCALE [FILE]')
  process.exit(1)
}

const bundles = readdirSync('app', { recursive: true })
  .map((path) => `app/${path.replaceAll('\\', '/')}`)
  .filter((path) => /\/nls\/[^/]+\.json$/.test(path))
  .sort()
const getTranslationPath = (bundle) => join(dirname(bundle), locale, basename(bundle))
const read = (path) => (existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : {})

/** All texts in a bundle, with the path of their keys. */
function textsIn(record, path = []) {
  return Object.entries(record).flatMap(([key, value]) =>
    key === '_locales'
      ? []
      : typeof value === 'string'
        ? [[[...path, key].join('/'), value]]
        : textsIn(value, [...path, key]),
  )
}

/** The plural forms that the language needs for 0, 1, 2 ... */
const rules = new Intl.PluralRules(locale)
const pluralForms = new Set([...Array(200).keys(), 0.5].map((number) => rules.select(number)))
const isPluralText = (value) =>
  typeof value === 'object' &&
  'other' in value &&
  Object.keys(value).every((key) => /^(zero|one|two|few|many|other)$/.test(key))

/** Like `textsIn`, but for an English bundle, with an entry for each plural form that the language needs. */
function getRequiredTexts(record, path = []) {
  return Object.entries(record).flatMap(([key, value]) => {
    const keys = [...path, key]
    if (isPluralText(value))
      return [...pluralForms].map((name) => [
        [...keys, name].join('/'),
        value[name] ?? value.other,
        value.other,
      ])
    return typeof value === 'string' || key === '_locales'
      ? textsIn({ [key]: value }, path)
      : getRequiredTexts(value, keys)
  })
}

/** A translation can also have a single text for all numbers, with this key. */
const getParentKey = (key) => key.replace(/\/[^/]+$/, '')

/**
 * The English texts that a translation fits: those it was made from, or later rewordings with the same meaning. The
 * message of such a commit has a line "Translations still fit".
 */
function readMatchingEnglish(bundle) {
  const git = (...words) =>
    execFileSync('git', words, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] })
  const listCommits = (...words) =>
    git('log', '--format=%h', ...words)
      .split('\n')
      .filter(Boolean)
  const textsAt = (commit) => Object.fromEntries(textsIn(JSON.parse(git('show', `${commit}:${bundle}`))))
  try {
    const [lastCommit] = listCommits('-1', '--', getTranslationPath(bundle))
    if (!lastCommit) return read(bundle)
    const matching = textsAt(lastCommit)
    const rewordings = listCommits('--grep=^Translations still fit', `${lastCommit}..`, '--', bundle)
    for (const commit of rewordings.reverse()) {
      const before = textsAt(`${commit}^`)
      // A text that was outdated before stays so.
      for (const [key, text] of Object.entries(textsAt(commit)))
        if (matching[key] === before[key]) matching[key] = text
    }
    return matching
  } catch {
    return read(bundle)
  }
}

/** Short words with more than one meaning. Each occurrence is translated separately. */
const ambiguous = new Set(['Area', 'Areas', 'Direction', 'Format', 'From', 'Lines', 'Restore', 'Stop', 'To'])

/** Finds texts to translate. Identical ones are translated once, and `occurrences` lists their bundles and keys. */
function findTexts(isIncluded) {
  const entries = new Map()
  for (const bundle of bundles) {
    for (const [key, text, pluralText] of getRequiredTexts(read(bundle))) {
      if (!text.trim() || !isIncluded(bundle, key, text, pluralText)) continue
      const isSeparate = !!pluralText || ambiguous.has(text)
      const id = isSeparate ? `${bundle} ${key}` : text
      const entry = entries.get(id) ?? { text, isSeparate, occurrences: [] }
      entry.occurrences.push({ bundle, key })
      entries.set(id, entry)
    }
  }
  return [...entries.values()]
}

function findMissing() {
  const textsByBundle = new Map(
    bundles.map((bundle) => [
      bundle,
      {
        translated: Object.fromEntries(textsIn(read(getTranslationPath(bundle)))),
        before: Object.fromEntries(textsIn(readMatchingEnglish(bundle))),
      },
    ]),
  )
  return findTexts((bundle, key, text, pluralText) => {
    const { translated, before } = textsByBundle.get(bundle)
    if (pluralText && getParentKey(key) in translated)
      return ![before[getParentKey(key)], before[`${getParentKey(key)}/other`]].includes(pluralText)
    return !(key in translated) || (before[key] ?? before[`${getParentKey(key)}/other`]) !== text
  }).map((entry) => {
    const [{ bundle, key }] = entry.occurrences
    const { translated, before } = textsByBundle.get(bundle)
    if (!(key in translated || getParentKey(key) in translated)) return entry
    const oldText = before[key] ?? before[getParentKey(key)] ?? before[`${getParentKey(key)}/other`]
    return {
      ...entry,
      note:
        oldText === undefined
          ? 'translated before'
          : `translated when the text was: ${escapeNewlines(oldText)}`,
    }
  })
}

const escapeNewlines = (text) => text.replaceAll('\n', '\\n')

function listMissing() {
  let lastBundle = ''
  const lines = findMissing().flatMap(({ text, note, occurrences: [{ bundle, key }] }, index) => {
    const head =
      bundle === lastBundle ? [] : ['', `# ${bundle.replace(/^app\/|\/nls|\/strings|\.json$/g, '')}`]
    lastBundle = bundle
    return [...head, [index + 1, escapeNewlines(text), `(${key})`, ...(note ? [note] : [])].join('\t')]
  })
  console.log(lines.join('\n'))
}

/** Adds translations. Existing ones are replaced, so that you can correct a line. */
function addTranslations() {
  const listedTexts = new Map(readLines(listFile))
  const all = findTexts(() => true)
  const changed = new Map()
  for (const [number, [text]] of readLines(file)) {
    const [original, keyColumn] = listedTexts.get(number) ?? []
    if (original === undefined || !text.trim()) continue
    if (getMarkup(original) !== getMarkup(text)) {
      console.log(`${number}\tskipped because its placeholders or markup differ: ${original}`)
      continue
    }
    const isMatch = (entry) =>
      entry.text === original &&
      (!entry.isSeparate || entry.occurrences.some(({ key }) => `(${key})` === keyColumn))
    for (const { bundle, key } of all.filter(isMatch).flatMap(({ occurrences }) => occurrences)) {
      if (!changed.has(bundle)) changed.set(bundle, read(getTranslationPath(bundle)))
      setText(changed.get(bundle), key.split('/'), text)
    }
  }
  for (const [bundle, translated] of changed) {
    const path = getTranslationPath(bundle)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, `${JSON.stringify(sortLike(read(bundle), translated), null, 2)}\n`)
  }
  console.log(`${changed.size} bundles written, ${findMissing().length} texts missing`)
}

/** The lines by number, each with its text and the column after it. */
function readLines(path) {
  return readFileSync(path, 'utf8')
    .split('\n')
    .flatMap((line) => {
      const [number, text = '', keyColumn] = line.split('\t')
      return /^\d+$/.test(number) ? [[number, [text.replaceAll('\\n', '\n'), keyColumn]]] : []
    })
}

/** Placeholders, and markup without the attributes that users read. A translation must have the same ones. */
function getMarkup(text) {
  const tags = text.match(/\$\{[^}]*\}|<\/?(?:a|b|br|div|em|i|li|p|span|strong|u|ul)(?: [^>]*)?>/g) ?? []
  return tags
    .map((tag) => tag.replace(/ (title|alt)="[^"]*"/, ''))
    .sort()
    .join()
}

function setText(record, [key, ...rest], text) {
  if (!rest.length) record[key] = text
  else setText(typeof record[key] === 'object' ? record[key] : (record[key] = {}), rest, text)
}

/**
 * Sorts a translation like the English bundle, so that you can compare them. Removes texts that English no longer has.
 */
function sortLike(english, translated) {
  const keys = Object.keys(english).filter((key) => key in translated)
  return Object.fromEntries(
    keys.map((key) => [
      key,
      typeof english[key] === 'string' || typeof translated[key] === 'string' || isPluralText(english[key])
        ? translated[key]
        : sortLike(english[key], translated[key]),
    ]),
  )
}

if (command === 'list') listMissing()
else addTranslations()
