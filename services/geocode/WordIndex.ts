import addTo from '../addTo'

/** A range of words in alphabetical order, without the one at `to`, and how well they match. */
interface Match {
  from: number
  to: number
  /** 1 for an exact match, and less for an incomplete or misspelled word. */
  fit: number
}

/** Finds items by their words, even if a word is incomplete or misspelled. */
export default class WordIndex {
  private words: string[]
  /** Where the items of each word start in `items`. */
  private offsets: Uint32Array
  private items: Uint32Array

  constructor(texts: Iterable<string[]>) {
    const itemsByWord = new Map<string, number[]>()
    let item = 0
    for (const words of texts) {
      for (const word of new Set(words)) addTo(itemsByWord, word, item)
      item++
    }
    this.words = [...itemsByWord.keys()].sort(compare)
    this.offsets = new Uint32Array(this.words.length + 1)
    this.words.forEach((word, index) => {
      this.offsets[index + 1] = this.offsets[index] + itemsByWord.get(word)!.length
    })
    this.items = new Uint32Array(this.offsets[this.words.length])
    this.words.forEach((word, index) => {
      this.items.set(itemsByWord.get(word)!, this.offsets[index])
    })
  }

  has(word: string): boolean {
    return this.words[this.findFirst(word)] === word
  }

  /** Calls `callback` for the items of all matching words, starting with the best matches. */
  forEachMatch(
    word: string,
    { isPrefix, isExact }: { isPrefix: boolean; isExact: boolean },
    callback: (item: number, fit: number) => void,
  ) {
    for (const { from, to, fit } of this.findMatches(word, isPrefix, isExact)) {
      const end = this.offsets[to]
      for (let index = this.offsets[from]; index < end; index++) callback(this.items[index], fit)
    }
  }

  private findMatches(word: string, isPrefix: boolean, isExact: boolean): Match[] {
    const first = this.findFirst(word)
    const matches: Match[] = []
    const isFullMatch = this.words[first] === word
    if (isFullMatch) matches.push({ from: first, to: first + 1, fit: 1 })
    if (isPrefix)
      matches.push({ from: first + (isFullMatch ? 1 : 0), to: this.endOfPrefix(word, first), fit: 0.97 })
    // A word that many items have is unlikely to be a typo.
    const isCommon = isFullMatch && this.offsets[first + 1] - this.offsets[first] > 5
    const maxTypos = isExact || isCommon ? 0 : typoLimit(word)
    if (maxTypos) matches.push(...this.findMisspelled(word, isPrefix, maxTypos))
    return matches.sort((a, b) => b.fit - a.fit)
  }

  /**
   * Compares a word with all others in alphabetical order. Letters that a word shares with the previous one aren't
   * compared again, and once a prefix has too many typos, all words that start with it are skipped.
   */
  private findMisspelled(word: string, isPrefix: boolean, maxTypos: number): Match[] {
    const { words } = this
    const width = word.length + 1
    // The number of typos between the first letters of both words, with one row for each letter of `other`.
    const rows = new Uint8Array(width * 64)
    for (let column = 0; column < width; column++) rows[column] = column
    const matches: Match[] = []
    let previous = ''
    for (let index = 0; index < words.length; ) {
      const other = words[index]
      const length = Math.min(other.length, 62)
      let depth = 0
      while (depth < length && other.charCodeAt(depth) === previous.charCodeAt(depth)) depth++
      previous = other
      let isTooDifferent = false
      let typos = 99
      // If the word matches the start of a longer one, the remaining letters don't count.
      if (isPrefix)
        for (let row = 1; row <= depth; row++) typos = Math.min(typos, rows[row * width + width - 1])
      while (depth < length && !isTooDifferent) {
        const minTypos = fillRow(rows, width, word, other, ++depth)
        if (isPrefix) typos = Math.min(typos, rows[depth * width + width - 1])
        // Users rarely make two typos in the first two letters.
        isTooDifferent = minTypos > (depth < 3 ? Math.min(1, maxTypos) : maxTypos)
      }
      if (!isTooDifferent) typos = Math.min(typos, rows[length * width + width - 1])
      const next = isTooDifferent ? this.endOfPrefix(other.slice(0, depth), index) : index + 1
      if (typos && typos <= maxTypos)
        matches.push({ from: index, to: next, fit: 0.95 - typos / (word.length + 1) })
      if (isTooDifferent) previous = other.slice(0, depth)
      index = next
    }
    return matches
  }

  private findFirst(word: string): number {
    let [low, high] = [0, this.words.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (this.words[middle] < word) low = middle + 1
      else high = middle
    }
    return low
  }

  /** The index after the last word with this prefix. The first one is at `start`, if there are any. */
  private endOfPrefix(prefix: string, start: number): number {
    if (!this.hasPrefix(start, prefix)) return start
    let step = 1
    while (this.hasPrefix(start + step, prefix)) step *= 2
    let [low, high] = [start + (step >> 1), start + step]
    while (low + 1 < high) {
      const middle = (low + high) >> 1
      if (this.hasPrefix(middle, prefix)) low = middle
      else high = middle
    }
    return low + 1
  }

  private hasPrefix(index: number, prefix: string): boolean {
    return index < this.words.length && this.words[index].startsWith(prefix)
  }
}

/** How many typos a word can contain. Short words and numbers have to match exactly. */
function typoLimit(word: string): number {
  if (word.length < 4 || /\d/.test(word)) return 0
  return word.length < 8 ? 1 : 2
}

/** Fills the row of a letter. An extra, missing, or wrong letter counts as one typo, and so do two swapped ones. */
function fillRow(rows: Uint8Array, width: number, word: string, other: string, depth: number): number {
  const [row, above] = [depth * width, (depth - 1) * width]
  const letter = other.charCodeAt(depth - 1)
  rows[row] = depth
  let minTypos = depth
  for (let column = 1; column < width; column++) {
    const typed = word.charCodeAt(column - 1)
    let typos = Math.min(
      rows[above + column - 1] + (typed === letter ? 0 : 1),
      rows[above + column] + 1,
      rows[row + column - 1] + 1,
    )
    if (
      depth > 1 &&
      column > 1 &&
      typed === other.charCodeAt(depth - 2) &&
      letter === word.charCodeAt(column - 2)
    )
      typos = Math.min(typos, rows[above - width + column - 2] + 1)
    rows[row + column] = typos
    if (typos < minTypos) minTypos = typos
  }
  return minTypos
}

function compare(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0
}
