import areaWords from './areaWords'
import { contains, type Land } from './lands'
import { type Area, type Box, boxAround, distanceOf, kinds, type Place, type Position, typeOf } from './Place'
import WordIndex from './WordIndex'
import withoutUnit from './withoutUnit'
import wordsOf, { isAbbreviation } from './wordsOf'

export interface Question {
  text: string
  /** Whether the user is still typing. Results must match all words, but the last one can be incomplete. */
  isUnfinished?: boolean
  most: number
  /** Ranks places near `at` higher, especially within `distance` meters. */
  near?: { at: Position; distance: number }
  within?: Box
  /** Two-letter codes; all countries if omitted. */
  countries?: string[]
  /** Categories or types, in lower case. */
  categories?: string[]
}

export interface Found {
  place: Place
  /** Up to 100. */
  score: number
  /** Identifies the place for `placeOf`. */
  key: string
}

interface Candidate {
  index: number
  place: Place
  /** Words of the question that match neither its name nor its area. */
  missing: string[]
  /** How well the words match, up to 1. */
  fit: number
  /** The sort order: `fit`, with bonuses for well-known and nearby places. */
  rank: number
}

/** Each word of a question takes one of the 16 bits in `bits`. */
const mostWords = 16
const longestWord = 40
const longestText = 500
const mostTries = 4
/** How many of the best candidates are examined further. */
const shortList = 200
/** The lowest `fit` of a town or sight that doesn't match all words. */
const leastFit = 0.56
/** Results whose `fit` is this much lower than the best one are dropped. */
const farBehind = 0.25

/** Finds places by name or address, and by location. */
export default class Gazetteer {
  /** For every name of every place: its words, the index of its place, and its length without words such as "of". */
  private names: WordIndex
  private bearers: Uint32Array
  private lengths: Uint16Array
  private firstWords: string[]
  private areas: Area[]
  private areaOf: Uint16Array
  private areaNames: WordIndex
  private lands: Land[]
  /**
   * Working memory of `candidates`, for each name: the matching words as bits, the sum of their fits, and their length.
   */
  private bits: Uint16Array
  private fits: Float32Array
  private letters: Uint16Array

  constructor(private places: Place[]) {
    const bearers: number[] = []
    const lengths: number[] = []
    const names: string[][] = []
    places.forEach(({ name, also = [] }, place) => {
      for (const text of [name, ...also]) {
        const words = partsOf(text)
        bearers.push(place)
        lengths.push(lettersIn(words))
        // Users type "L'Aquila" as "Aquila" or "laquila", too.
        names.push(/['’‘]/.test(text) ? [...words, ...partsOf(text.replace(/['’‘]/g, ''))] : words)
      }
    })
    this.names = new WordIndex(names)
    this.bearers = Uint32Array.from(bearers)
    this.lengths = Uint16Array.from(lengths)
    this.firstWords = names.map(([word]) => word)
    const areas = new Map<Area, number>()
    for (const { area } of places) if (!areas.has(area)) areas.set(area, areas.size)
    this.areas = [...areas.keys()]
    this.areaOf = Uint16Array.from(places, ({ area }) => areas.get(area)!)
    this.areaNames = new WordIndex(this.areas.map(areaWords))
    this.lands = places.filter((place): place is Land => 'polygons' in place)
    this.bits = new Uint16Array(names.length)
    this.fits = new Float32Array(names.length)
    this.letters = new Uint16Array(names.length)
  }

  search(question: Question): Found[] {
    const parts = withoutUnit(question.text.slice(0, longestText)).split(',')
    const tries = question.isUnfinished ? 1 : Math.min(parts.length, mostTries)
    // If an address isn't found, look for its town instead, but not for sights that are named after the town.
    for (let first = 0; first < tries; first++) {
      const found = this.find({ ...question, text: parts.slice(first).join() }, first > 0)
      if (found.length) return found.map((one) => ({ ...one, score: one.score - 15 * first }))
    }
    return []
  }

  private find(question: Question, isRest: boolean): Found[] {
    const words = partsOf(question.text)
      .slice(0, mostWords)
      .map((word) => word.slice(0, longestWord))
    if (!words.length) return []
    const found = this.candidates(words, question)
      .filter(({ place }) => !isRest || place.kind !== 'sight')
      .flatMap((candidate) => withNumber(candidate, words, question))
      .sort((a, b) => b.rank - a.rank)
    const enough = Math.max(...found.map(({ fit }) => fit)) - farBehind
    const seen = new Set<string>()
    const answer: Found[] = []
    for (const { index, place, fit } of found) {
      const key = keyOf(index, place)
      if (fit < enough || seen.has(key)) continue
      seen.add(key)
      answer.push({ place, score: Math.round(fit * 1e4) / 100, key })
      if (answer.length === question.most) break
    }
    return answer
  }

  /** The place with this key, or undefined if the key isn't from the current data. */
  placeOf(key: string): Place | undefined {
    const [index, number] = key.split('-')
    const known = this.places[Number.parseInt(index, 36)]
    const house = known?.houses?.find((one) => String(one.number) === number)
    const place = house ? houseOn(known, house.number, house.at) : known
    return place && keyOf(Number.parseInt(index, 36), place) === key ? place : undefined
  }

  /** The nearest address within `distance` meters, or else the surrounding town or country. */
  around(at: Position, distance: number): Place | undefined {
    let nearest: Place | undefined
    let least = distance
    let town: Place | undefined
    let leastPart = 1
    for (const place of this.places) {
      if (place.reach) {
        // Comparing degrees is faster than computing distances.
        if (Math.abs(at[1] - place.at[1]) > place.reach / 100_000) continue
        const part = distanceOf(at, place.at) / place.reach
        if (part < leastPart) [leastPart, town] = [part, place]
      } else if (place.houses) {
        for (const house of place.houses) {
          const metres = distanceOf(at, house.at)
          if (metres <= least) [least, nearest] = [metres, houseOn(place, house.number, house.at)]
        }
      } else if (place.kind === 'sight' && !place.address) {
        const metres = distanceOf(at, place.at)
        if (metres <= least) [least, nearest] = [metres, place]
      }
    }
    if (nearest) return nearest
    const area = town ?? this.lands.findLast((land) => contains(land, at))
    return area && { ...area, at }
  }

  /** The best places whose names match at least one word. Their areas can match the others. */
  private candidates(words: string[], question: Question): Candidate[] {
    const { bits, fits, letters, lengths, bearers, areaOf, places } = this
    const touched: number[] = []
    const areaFits = words.map(() => new Float32Array(this.areas.length))
    words.forEach((word, position) => {
      const isBeginning = canGoOn(word, position === words.length - 1, question)
      const bit = 1 << position
      // A word that is the name of a country or region isn't a misspelled town.
      const isRight = this.areaNames.has(word)
      this.names.eachThing(word, { isBeginning, isRight }, (name, fit) => {
        if (bits[name] & bit) return
        if (!bits[name]) touched.push(name)
        bits[name] |= bit
        fits[name] += fit
        letters[name] += word.length
      })
      this.areaNames.eachThing(
        word,
        { isBeginning: isBeginning && !isAbbreviation(word), isRight },
        (area, fit) => {
          areaFits[position][area] = Math.max(areaFits[position][area], fit)
        },
      )
    })

    const isWanted = this.filter(question)
    const all = (1 << words.length) - 1
    const telling = words.reduce((mask, word, at) => (isTelling(word) ? mask | (1 << at) : mask), 0)
    const most = mostMissing(words, question)
    let best: Candidate[] = []
    let least = Number.NEGATIVE_INFINITY
    for (const name of touched) {
      const index = bearers[name]
      const place = places[index]
      let fit = fits[name]
      let missing = 0
      for (let position = 0, left = all & ~bits[name]; left; position++, left >>= 1) {
        if (!(left & 1)) continue
        const areaFit = areaFits[position][areaOf[index]]
        if (areaFit) fit += areaFit
        else missing |= 1 << position
      }
      const left = missing ? words.filter((_, position) => missing & (1 << position)) : []
      // Matching only "12" or "Street" isn't enough: 12 Oak Street is neither on Elm Street nor in St. Louis.
      const isOtherwise = telling && !(telling & bits[name])
      const cover = Math.min(1, letters[name] / lengths[name])
      bits[name] = fits[name] = letters[name] = 0
      if (isOtherwise || (!place.houses && left.length > most)) continue
      if (!isWanted(place, index)) continue
      // Names that results don't show need more of their letters typed.
      const isOther = name > 0 && bearers[name - 1] === index
      fit = fit / words.length - (isOther ? 0.4 : question.isUnfinished ? 0.12 : 0.2) * (1 - cover)
      if (left.length && !place.houses && fit < leastFit) continue
      const beginning = this.firstWords[name]?.startsWith(words[0]) ? 6 : 0
      const rank = 100 * fit + beginning + 4 * place.fame + nearness(place, question)
      if (rank <= least) continue
      best.push({ index, place, missing: left, fit, rank })
      if (best.length < 2 * shortList) continue
      best = best.sort((a, b) => b.rank - a.rank).slice(0, shortList)
      least = best[shortList - 1].rank
    }
    return best
  }

  private filter({ within, countries, categories }: Question): (place: Place, index: number) => boolean {
    const isIn = this.areas.map(({ country }) => !countries || countries.includes(country ?? ''))
    return (place, index) =>
      isIn[this.areaOf[index]] &&
      (!within || lies(place.at, within)) &&
      (!categories ||
        categories.includes(typeOf(place).toLowerCase()) ||
        categories.includes(kinds[place.kind].category.toLowerCase()))
  }
}

/**
 * Whether a word can be the start of a longer one. Short words count as complete, as in "O Street", except while the
 * user types them.
 */
function canGoOn(word: string, isLast: boolean, { isUnfinished }: Question): boolean {
  return isUnfinished && isLast ? true : word.length > 2 && !/\d/.test(word)
}

function nearness({ at }: Place, { near }: Question): number {
  if (!near) return 0
  const metres = distanceOf(at, near.at)
  return 30 * Math.exp(-metres / near.distance) + 6 * Math.max(0, 1 - metres / 2e6)
}

function lies([x, y]: Position, [west, south, east, north]: Box): boolean {
  if (y < south || y > north) return false
  return [x, x - 360, x + 360].some((longitude) => longitude >= west && longitude <= east)
}

/** A letter, as in "622A", only distinguishes doors of the same house. */
const houseNumber = /^(\d{1,6})[a-z]?$/

/** Whether a word distinguishes places. House numbers and words like "street" don't. */
function isTelling(word: string): boolean {
  return !houseNumber.test(word) && !isAbbreviation(word)
}

/** How many words can stay unmatched: a complete address may include a floor or a door. */
function mostMissing(words: string[], { isUnfinished }: Question): number {
  return isUnfinished ? 0 : Math.floor(words.length / 3)
}

/** Replaces a street with the house that has the requested number, or with its likely location between two others. */
function withNumber(candidate: Candidate, words: string[], question: Question): Candidate[] {
  const { place, missing, fit, rank } = candidate
  const most = mostMissing(words, question)
  const street = missing.length > most ? [] : [candidate]
  const number = place.houses && missing.flatMap((word) => houseNumber.exec(word)?.[1] ?? [])[0]
  if (!number || missing.length - 1 > most) return street
  const as = (house: Place, loss: number): Candidate => {
    const gain = 1 / words.length - loss
    return { ...candidate, place: house, fit: fit + gain, rank: rank + 100 * gain }
  }
  const houses = place.houses!.filter((house) => String(house.number).startsWith(number))
  const exact = houses.find((house) => house.number === Number(number))
  if (exact) return [as(houseOn(place, exact.number, exact.at), 0)]
  if (question.isUnfinished) {
    const first = houses.slice(0, question.most)
    return first.map((house, index) => as(houseOn(place, house.number, house.at), 0.05 + index / 1000))
  }
  const between = betweenHouses(place, Number(number))
  return between ? [as(between, 0.03)] : street
}

function houseOn(street: Place, number: number, at: Position): Place {
  const { area, fame } = street
  return { kind: 'house', name: `${number} ${street.name}`, area, at, fame, box: boxAround(at, 100) }
}

/** Estimates a location between houses on the same side of the street: even and odd numbers are on opposite sides. */
function betweenHouses(street: Place, number: number): Place | undefined {
  const side = street.houses!.filter((house) => house.number % 2 === number % 2)
  const next = side.findIndex((house) => house.number > number)
  if (next < 1) return
  const [before, after] = [side[next - 1], side[next]]
  const part = (number - before.number) / (after.number - before.number)
  const at = before.at.map((value, axis) => value + (after.at[axis] - value) * part) as Position
  return { ...houseOn(street, number, at), kind: 'betweenHouses' }
}

/** Words that users often leave out. */
const small = new Set(['de', 'del', 'la', 'le', 'of', 'the'])

/** The distinct words of a text, without "and" unless it is the only one. */
function partsOf(text: string): string[] {
  const words = [...new Set(wordsOf(text))]
  return words.length > 1 ? words.filter((word) => word !== 'and') : words
}

function lettersIn(words: string[]): number {
  const said = words.filter((word) => !small.has(word))
  return (said.length ? said : words).join('').length || 1
}

/** A place's index in the list, its house number, and a checksum that shows whether the list has changed. */
function keyOf(index: number, { kind, name, at }: Place): string {
  let sum = 0
  for (const letter of `${name} ${at}`) sum = (Math.imul(sum, 31) + letter.codePointAt(0)!) >>> 0
  return [index.toString(36), kind === 'house' ? Number.parseInt(name, 10) : '', sum.toString(36)].join('-')
}
