// Lists the texts that a translation lacks, and adds translations:
//     node scripts/translations.mjs list de > de.txt
//     node scripts/translations.mjs take de done.txt de.txt
// "list" prints numbered English texts: new ones, and translated ones that have changed since or were committed later,
// with a note. "take" reads lines of "number <tab> text" from done.txt, for the list in de.txt.
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'

const [, , command, locale, file, listed] = process.argv
if (!['list', 'take'].includes(command) || !/^[a-z]{2}(-[a-z]{2})?$/.test(locale ?? '')) {
  console.error('node scripts/translations.mjs list|take LOCALE [FILE]')
  process.exit(1)
}

const bundles = readdirSync('app', { recursive: true })
  .map((path) => `app/${path.replaceAll('\\', '/')}`)
  .filter((path) => /\/nls\/[^/]+\.json$/.test(path))
  .sort()
const translationOf = (bundle) => join(dirname(bundle), locale, basename(bundle))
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
const cases = new Set([...Array(200).keys(), 0.5].map((number) => rules.select(number)))
const isForms = (value) =>
  typeof value === 'object' &&
  'other' in value &&
  Object.keys(value).every((key) => /^(zero|one|two|few|many|other)$/.test(key))

/** Like `textsIn`, but for an English bundle, with an entry for each plural form that the language needs. */
function wantedIn(record, path = []) {
  return Object.entries(record).flatMap(([key, value]) => {
    const place = [...path, key]
    if (isForms(value))
      return [...cases].map((name) => [[...place, name].join('/'), value[name] ?? value.other, value.other])
    return typeof value === 'string' || key === '_locales'
      ? textsIn({ [key]: value }, path)
      : wantedIn(value, place)
  })
}

/** A translation can also have a single text for all numbers, with this key. */
const wholeOf = (key) => key.replace(/\/[^/]+$/, '')

/**
 * The English texts that a translation fits: those it was made from, or later rewordings with the same meaning. The
 * message of such a commit has a line "Translations still fit".
 */
function englishBefore(bundle) {
  const git = (...words) =>
    execFileSync('git', words, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] })
  const commits = (...words) =>
    git('log', '--format=%h', ...words)
      .split('\n')
      .filter(Boolean)
  const textsAt = (commit) => Object.fromEntries(textsIn(JSON.parse(git('show', `${commit}:${bundle}`))))
  try {
    const [translated] = commits('-1', '--', translationOf(bundle))
    if (!translated) return read(bundle)
    const fitting = textsAt(translated)
    const rewordings = commits('--grep=^Translations still fit', `${translated}..`, '--', bundle)
    for (const commit of rewordings.reverse()) {
      const before = textsAt(`${commit}^`)
      // A text that was outdated before stays so.
      for (const [key, text] of Object.entries(textsAt(commit)))
        if (fitting[key] === before[key]) fitting[key] = text
    }
    return fitting
  } catch {
    return read(bundle)
  }
}

/** Short words with more than one meaning. Each occurrence is translated separately. */
const ambiguous = new Set(['Area', 'Areas', 'Direction', 'Format', 'From', 'Lines', 'Restore', 'Stop', 'To'])

/** Finds texts to translate. Identical ones are translated once, and `places` lists where they occur. */
function findTexts(isWanted) {
  const found = new Map()
  for (const bundle of bundles) {
    for (const [key, text, whole] of wantedIn(read(bundle))) {
      if (!text.trim() || !isWanted(bundle, key, text, whole)) continue
      const isByPlace = !!whole || ambiguous.has(text)
      const id = isByPlace ? `${bundle} ${key}` : text
      const entry = found.get(id) ?? { text, isByPlace, places: [] }
      entry.places.push({ bundle, key })
      found.set(id, entry)
    }
  }
  return [...found.values()]
}

function findMissing() {
  const known = new Map(
    bundles.map((bundle) => [
      bundle,
      {
        translated: Object.fromEntries(textsIn(read(translationOf(bundle)))),
        before: Object.fromEntries(textsIn(englishBefore(bundle))),
      },
    ]),
  )
  return findTexts((bundle, key, text, whole) => {
    const { translated, before } = known.get(bundle)
    if (whole && wholeOf(key) in translated)
      return ![before[wholeOf(key)], before[`${wholeOf(key)}/other`]].includes(whole)
    return !(key in translated) || (before[key] ?? before[`${wholeOf(key)}/other`]) !== text
  }).map((entry) => {
    const [{ bundle, key }] = entry.places
    const { translated, before } = known.get(bundle)
    if (!(key in translated || wholeOf(key) in translated)) return entry
    const was = before[key] ?? before[wholeOf(key)] ?? before[`${wholeOf(key)}/other`]
    return {
      ...entry,
      note: was === undefined ? 'translated before' : `translated when the text was: ${oneLine(was)}`,
    }
  })
}

const oneLine = (text) => text.replaceAll('\n', '\\n')

function list() {
  let last = ''
  const lines = findMissing().flatMap(({ text, note, places: [{ bundle, key }] }, index) => {
    const head = bundle === last ? [] : ['', `# ${bundle.replace(/^app\/|\/nls|\/strings|\.json$/g, '')}`]
    last = bundle
    return [...head, [index + 1, oneLine(text), `(${key})`, ...(note ? [note] : [])].join('\t')]
  })
  console.log(lines.join('\n'))
}

/** Adds translations. Existing ones are replaced, so that you can correct a line. */
function take() {
  const listedTexts = new Map(linesOf(listed))
  const all = findTexts(() => true)
  const changed = new Map()
  for (const [number, [text]] of linesOf(file)) {
    const [original, where] = listedTexts.get(number) ?? []
    if (original === undefined || !text.trim()) continue
    if (partsOf(original) !== partsOf(text)) {
      console.log(`${number}\tskipped because its placeholders or markup differ: ${original}`)
      continue
    }
    const isMeant = (entry) =>
      entry.text === original && (!entry.isByPlace || entry.places.some(({ key }) => `(${key})` === where))
    for (const { bundle, key } of all.filter(isMeant).flatMap(({ places }) => places)) {
      if (!changed.has(bundle)) changed.set(bundle, read(translationOf(bundle)))
      put(changed.get(bundle), key.split('/'), text)
    }
  }
  for (const [bundle, translated] of changed) {
    const path = translationOf(bundle)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, `${JSON.stringify(inOrderOf(read(bundle), translated), null, 2)}\n`)
  }
  console.log(`${changed.size} bundles written, ${findMissing().length} texts missing`)
}

/** The lines by number, each with its text and the column after it. */
function linesOf(path) {
  return readFileSync(path, 'utf8')
    .split('\n')
    .flatMap((line) => {
      const [number, text = '', where] = line.split('\t')
      return /^\d+$/.test(number) ? [[number, [text.replaceAll('\\n', '\n'), where]]] : []
    })
}

/** Placeholders, and markup without the attributes that users read. A translation must have the same ones. */
function partsOf(text) {
  const tags = text.match(/\$\{[^}]*\}|<\/?(?:a|b|br|div|em|i|li|p|span|strong|u|ul)(?: [^>]*)?>/g) ?? []
  return tags
    .map((tag) => tag.replace(/ (title|alt)="[^"]*"/, ''))
    .sort()
    .join()
}

function put(record, [key, ...rest], text) {
  if (!rest.length) record[key] = text
  else put(typeof record[key] === 'object' ? record[key] : (record[key] = {}), rest, text)
}

/**
 * Sorts a translation like the English bundle, so that you can compare them. Removes texts that English no longer has.
 */
function inOrderOf(english, translated) {
  const keys = Object.keys(english).filter((key) => key in translated)
  return Object.fromEntries(
    keys.map((key) => [
      key,
      typeof english[key] === 'string' || typeof translated[key] === 'string' || isForms(english[key])
        ? translated[key]
        : inOrderOf(english[key], translated[key]),
    ]),
  )
}

if (command === 'list') list()
else take()
