import areaWords from './areaWords'
import { type Area, type Box, boxAround, distanceOf, kinds, type Place, type Position, typeOf } from './Place'
import { contains, type Territory } from './territories'
import WordIndex from './WordIndex'
import withoutUnit from './withoutUnit'
import wordsOf, { isAbbreviation } from './wordsOf'

export interface SearchQuery {
  text: string
  /** Whether the user is still typing. Results must match all words, but the last one can be incomplete. */
  isUnfinished?: boolean
  maxResults: number
  /** Ranks places near `at` higher, especially within `distance` meters. */
  near?: { at: Position; distance: number }
  within?: Box
  /** Two-letter codes; all countries if omitted. */
  countries?: string[]
  /** Categories or types, in lower case. */
  categories?: string[]
}

export interface SearchResult {
  place: Place
  /** Up to 100. */
  score: number
  /** Identifies the place for `placeOf`. */
  key: string
}

interface Candidate {
  index: number
  place: Place
  /** Words of the query that match neither its name nor its area. */
  missing: string[]
  /** How well the words match, up to 1. */
  fit: number
  /** The sort order: `fit`, with bonuses for well-known and nearby places. */
  rank: number
}

/** Each word of a query takes one of the 16 bits in `matchedBits`. */
const maxWords = 16
const maxWordLength = 40
const maxTextLength = 500
const maxAttempts = 4
/** How many of the best candidates are examined further. */
const shortlistSize = 200
/** The lowest `fit` of a town or sight that doesn't match all words. */
const minFit = 0.56
/** Results whose `fit` is this much lower than the best one are dropped. */
const maxFitGap = 0.25

/** Finds places by name or address, and by location. */
export default class Gazetteer {
  /** For every name of every place: its words, the index of its place, and its length without words such as "of". */
  private names: WordIndex
  private placeIndexes: Uint32Array
  private lengths: Uint16Array
  private firstWords: string[]
  private areas: Area[]
  private areaIndexes: Uint16Array
  private areaNames: WordIndex
  private territories: Territory[]
  /**
   * Working memory of `findCandidates`, for each name: matching words as bits, the sum of their fits, and their length.
   */
  private matchedBits: Uint16Array
  private fits: Float32Array
  private matchedLengths: Uint16Array

  constructor(private places: Place[]) {
    const placeIndexes: number[] = []
    const lengths: number[] = []
    const names: string[][] = []
    places.forEach(({ name, aliases = [] }, placeIndex) => {
      for (const text of [name, ...aliases]) {
        const words = uniqueWordsOf(text)
        placeIndexes.push(placeIndex)
        lengths.push(countLetters(words))
        // Users type "L'Aquila" as "Aquila" or "laquila", too.
        names.push(/['’‘]/.test(text) ? [...words, ...uniqueWordsOf(text.replace(/['’‘]/g, ''))] : words)
      }
    })
    this.names = new WordIndex(names)
    this.placeIndexes = Uint32Array.from(placeIndexes)
    this.lengths = Uint16Array.from(lengths)
    this.firstWords = names.map(([word]) => word)
    const areas = new Map<Area, number>()
    for (const { area } of places) if (!areas.has(area)) areas.set(area, areas.size)
    this.areas = [...areas.keys()]
    this.areaIndexes = Uint16Array.from(places, ({ area }) => areas.get(area)!)
    this.areaNames = new WordIndex(this.areas.map(areaWords))
    this.territories = places.filter((place): place is Territory => 'polygons' in place)
    this.matchedBits = new Uint16Array(names.length)
    this.fits = new Float32Array(names.length)
    this.matchedLengths = new Uint16Array(names.length)
  }

  search(query: SearchQuery): SearchResult[] {
    const parts = withoutUnit(query.text.slice(0, maxTextLength)).split(',')
    const attempts = query.isUnfinished ? 1 : Math.min(parts.length, maxAttempts)
    // If an address isn't found, look for its town instead, but not for sights that are named after the town.
    for (let first = 0; first < attempts; first++) {
      const results = this.find({ ...query, text: parts.slice(first).join() }, first > 0)
      if (results.length) return results.map((result) => ({ ...result, score: result.score - 15 * first }))
    }
    return []
  }

  private find(query: SearchQuery, isPartial: boolean): SearchResult[] {
    const words = uniqueWordsOf(query.text)
      .slice(0, maxWords)
      .map((word) => word.slice(0, maxWordLength))
    if (!words.length) return []
    const candidates = this.findCandidates(words, query)
      .filter(({ place }) => !isPartial || place.kind !== 'sight')
      .flatMap((candidate) => resolveHouseNumber(candidate, words, query))
      .sort((a, b) => b.rank - a.rank)
    const lowestFit = Math.max(...candidates.map(({ fit }) => fit)) - maxFitGap
    const seen = new Set<string>()
    const results: SearchResult[] = []
    for (const { index, place, fit } of candidates) {
      const key = keyOf(index, place)
      if (fit < lowestFit || seen.has(key)) continue
      seen.add(key)
      results.push({ place, score: Math.round(fit * 1e4) / 100, key })
      if (results.length === query.maxResults) break
    }
    return results
  }

  /** The place with this key, or undefined if the key isn't from the current data. */
  placeOf(key: string): Place | undefined {
    const [index, number] = key.split('-')
    const listed = this.places[Number.parseInt(index, 36)]
    const house = listed?.houses?.find((entry) => String(entry.number) === number)
    const place = house ? createHouse(listed, house.number, house.at) : listed
    return place && keyOf(Number.parseInt(index, 36), place) === key ? place : undefined
  }

  /** The nearest address within `distance` meters, or else the surrounding town or country. */
  reverseGeocode(at: Position, distance: number): Place | undefined {
    let nearest: Place | undefined
    let minDistance = distance
    let town: Place | undefined
    let minRatio = 1
    for (const place of this.places) {
      if (place.radius) {
        // Comparing degrees is faster than computing distances.
        if (Math.abs(at[1] - place.at[1]) > place.radius / 100_000) continue
        const ratio = distanceOf(at, place.at) / place.radius
        if (ratio < minRatio) [minRatio, town] = [ratio, place]
      } else if (place.houses) {
        for (const house of place.houses) {
          const meters = distanceOf(at, house.at)
          if (meters <= minDistance)
            [minDistance, nearest] = [meters, createHouse(place, house.number, house.at)]
        }
      } else if (place.kind === 'sight' && !place.address) {
        const meters = distanceOf(at, place.at)
        if (meters <= minDistance) [minDistance, nearest] = [meters, place]
      }
    }
    if (nearest) return nearest
    const area = town ?? this.territories.findLast((territory) => contains(territory, at))
    return area && { ...area, at }
  }

  /** The best places whose names match at least one word. Their areas can match the others. */
  private findCandidates(words: string[], query: SearchQuery): Candidate[] {
    const { matchedBits, fits, matchedLengths, lengths, placeIndexes, areaIndexes, places } = this
    const matchedNames: number[] = []
    const areaFits = words.map(() => new Float32Array(this.areas.length))
    words.forEach((word, position) => {
      const isPrefix = canBePrefix(word, position === words.length - 1, query)
      const bit = 1 << position
      // A word that is the name of a country or region isn't a misspelled town.
      const isExact = this.areaNames.has(word)
      this.names.forEachMatch(word, { isPrefix, isExact }, (nameIndex, fit) => {
        if (matchedBits[nameIndex] & bit) return
        if (!matchedBits[nameIndex]) matchedNames.push(nameIndex)
        matchedBits[nameIndex] |= bit
        fits[nameIndex] += fit
        matchedLengths[nameIndex] += word.length
      })
      this.areaNames.forEachMatch(
        word,
        { isPrefix: isPrefix && !isAbbreviation(word), isExact },
        (areaIndex, fit) => {
          areaFits[position][areaIndex] = Math.max(areaFits[position][areaIndex], fit)
        },
      )
    })

    const matchesFilter = this.createFilter(query)
    const allBits = (1 << words.length) - 1
    const distinctiveBits = words.reduce(
      (mask, word, index) => (isDistinctive(word) ? mask | (1 << index) : mask),
      0,
    )
    const maxMissing = maxMissingWords(words, query)
    let best: Candidate[] = []
    let minRank = Number.NEGATIVE_INFINITY
    for (const nameIndex of matchedNames) {
      const index = placeIndexes[nameIndex]
      const place = places[index]
      let fit = fits[nameIndex]
      let missingBits = 0
      for (
        let position = 0, remaining = allBits & ~matchedBits[nameIndex];
        remaining;
        position++, remaining >>= 1
      ) {
        if (!(remaining & 1)) continue
        const areaFit = areaFits[position][areaIndexes[index]]
        if (areaFit) fit += areaFit
        else missingBits |= 1 << position
      }
      const missingWords = missingBits ? words.filter((_, position) => missingBits & (1 << position)) : []
      // Matching only "12" or "Street" isn't enough: 12 Oak Street is neither on Elm Street nor in St. Louis.
      const matchesOnlyCommonWords = distinctiveBits && !(distinctiveBits & matchedBits[nameIndex])
      const coverage = Math.min(1, matchedLengths[nameIndex] / lengths[nameIndex])
      matchedBits[nameIndex] = fits[nameIndex] = matchedLengths[nameIndex] = 0
      if (matchesOnlyCommonWords || (!place.houses && missingWords.length > maxMissing)) continue
      if (!matchesFilter(place, index)) continue
      // Names that results don't show need more of their letters typed.
      const isAlias = nameIndex > 0 && placeIndexes[nameIndex - 1] === index
      fit = fit / words.length - (isAlias ? 0.4 : query.isUnfinished ? 0.12 : 0.2) * (1 - coverage)
      if (missingWords.length && !place.houses && fit < minFit) continue
      const prefixBonus = this.firstWords[nameIndex]?.startsWith(words[0]) ? 6 : 0
      const rank = 100 * fit + prefixBonus + 4 * place.prominence + proximityBonus(place, query)
      if (rank <= minRank) continue
      best.push({ index, place, missing: missingWords, fit, rank })
      if (best.length < 2 * shortlistSize) continue
      best = best.sort((a, b) => b.rank - a.rank).slice(0, shortlistSize)
      minRank = best[shortlistSize - 1].rank
    }
    return best
  }

  private createFilter({
    within,
    countries,
    categories,
  }: SearchQuery): (place: Place, index: number) => boolean {
    const isIn = this.areas.map(({ country }) => !countries || countries.includes(country ?? ''))
    return (place, index) =>
      isIn[this.areaIndexes[index]] &&
      (!within || isInBox(place.at, within)) &&
      (!categories ||
        categories.includes(typeOf(place).toLowerCase()) ||
        categories.includes(kinds[place.kind].category.toLowerCase()))
  }
}

/**
 * Whether a word can be the start of a longer one. Short words count as complete, as in "O Street", except while the
 * user types them.
 */
function canBePrefix(word: string, isLast: boolean, { isUnfinished }: SearchQuery): boolean {
  return isUnfinished && isLast ? true : word.length > 2 && !/\d/.test(word)
}

function proximityBonus({ at }: Place, { near }: SearchQuery): number {
  if (!near) return 0
  const meters = distanceOf(at, near.at)
  return 30 * Math.exp(-meters / near.distance) + 6 * Math.max(0, 1 - meters / 2e6)
}

function isInBox([x, y]: Position, [west, south, east, north]: Box): boolean {
  if (y < south || y > north) return false
  return [x, x - 360, x + 360].some((longitude) => longitude >= west && longitude <= east)
}

/** A letter, as in "622A", only distinguishes doors of the same house. */
const houseNumber = /^(\d{1,6})[a-z]?$/

/** Whether a word distinguishes places. House numbers and words like "street" don't. */
function isDistinctive(word: string): boolean {
  return !houseNumber.test(word) && !isAbbreviation(word)
}

/** How many words can stay unmatched: a complete address may include a floor or a door. */
function maxMissingWords(words: string[], { isUnfinished }: SearchQuery): number {
  return isUnfinished ? 0 : Math.floor(words.length / 3)
}

/** Replaces a street with the house that has the requested number, or with its likely location between two others. */
function resolveHouseNumber(candidate: Candidate, words: string[], query: SearchQuery): Candidate[] {
  const { place, missing, fit, rank } = candidate
  const maxMissing = maxMissingWords(words, query)
  const fallback = missing.length > maxMissing ? [] : [candidate]
  const number = place.houses && missing.flatMap((word) => houseNumber.exec(word)?.[1] ?? [])[0]
  if (!number || missing.length - 1 > maxMissing) return fallback
  const toCandidate = (house: Place, loss: number): Candidate => {
    const gain = 1 / words.length - loss
    return { ...candidate, place: house, fit: fit + gain, rank: rank + 100 * gain }
  }
  const houses = place.houses!.filter((house) => String(house.number).startsWith(number))
  const exact = houses.find((house) => house.number === Number(number))
  if (exact) return [toCandidate(createHouse(place, exact.number, exact.at), 0)]
  if (query.isUnfinished) {
    const first = houses.slice(0, query.maxResults)
    return first.map((house, index) =>
      toCandidate(createHouse(place, house.number, house.at), 0.05 + index / 1000),
    )
  }
  const between = interpolateHouse(place, Number(number))
  return between ? [toCandidate(between, 0.03)] : fallback
}

function createHouse(street: Place, number: number, at: Position): Place {
  const { area, prominence } = street
  return { kind: 'house', name: `${number} ${street.name}`, area, at, prominence, box: boxAround(at, 100) }
}

/** Estimates a location between houses on the same side of the street: even and odd numbers are on opposite sides. */
function interpolateHouse(street: Place, number: number): Place | undefined {
  const sameSide = street.houses!.filter((house) => house.number % 2 === number % 2)
  const next = sameSide.findIndex((house) => house.number > number)
  if (next < 1) return
  const [before, after] = [sameSide[next - 1], sameSide[next]]
  const fraction = (number - before.number) / (after.number - before.number)
  const at = before.at.map((value, axis) => value + (after.at[axis] - value) * fraction) as Position
  return { ...createHouse(street, number, at), kind: 'betweenHouses' }
}

/** Words that users often leave out. */
const fillerWords = new Set(['de', 'del', 'la', 'le', 'of', 'the'])

/** The distinct words of a text, without "and" unless it is the only one. */
function uniqueWordsOf(text: string): string[] {
  const words = [...new Set(wordsOf(text))]
  return words.length > 1 ? words.filter((word) => word !== 'and') : words
}

function countLetters(words: string[]): number {
  const significant = words.filter((word) => !fillerWords.has(word))
  return (significant.length ? significant : words).join('').length || 1
}

/** A place's index in the list, its house number, and a checksum that shows whether the list has changed. */
function keyOf(index: number, { kind, name, at }: Place): string {
  let sum = 0
  for (const letter of `${name} ${at}`) sum = (Math.imul(sum, 31) + letter.codePointAt(0)!) >>> 0
  return [index.toString(36), kind === 'house' ? Number.parseInt(name, 10) : '', sum.toString(36)].join('-')
}
