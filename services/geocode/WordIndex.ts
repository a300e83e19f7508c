import addTo from '../addTo'

/** A range of words in alphabetical order, without the one at `to`, and how well they match. */
interface Match {
  from: number
  to: number
  /** 1 for an exact match, and less for an incomplete or misspelled word. */
  fit: number
}

/** Finds things by their words, even if a word is incomplete or misspelled. */
export default class WordIndex {
  private words: string[]
  /** Where the things of each word start in `things`. */
  private starts: Uint32Array
  private things: Uint32Array

  constructor(texts: Iterable<string[]>) {
    const found = new Map<string, number[]>()
    let thing = 0
    for (const words of texts) {
      for (const word of new Set(words)) addTo(found, word, thing)
      thing++
    }
    this.words = [...found.keys()].sort(compare)
    this.starts = new Uint32Array(this.words.length + 1)
    this.words.forEach((word, index) => {
      this.starts[index + 1] = this.starts[index] + found.get(word)!.length
    })
    this.things = new Uint32Array(this.starts[this.words.length])
    this.words.forEach((word, index) => {
      this.things.set(found.get(word)!, this.starts[index])
    })
  }

  has(word: string): boolean {
    return this.words[this.firstFrom(word)] === word
  }

  /** Calls `use` for the things of all matching words, starting with the best matches. */
  eachThing(
    word: string,
    { isBeginning, isRight }: { isBeginning: boolean; isRight: boolean },
    use: (thing: number, fit: number) => void,
  ) {
    for (const { from, to, fit } of this.matches(word, isBeginning, isRight)) {
      const end = this.starts[to]
      for (let at = this.starts[from]; at < end; at++) use(this.things[at], fit)
    }
  }

  private matches(word: string, isBeginning: boolean, isRight: boolean): Match[] {
    const first = this.firstFrom(word)
    const matches: Match[] = []
    const isWhole = this.words[first] === word
    if (isWhole) matches.push({ from: first, to: first + 1, fit: 1 })
    if (isBeginning) matches.push({ from: first + (isWhole ? 1 : 0), to: this.endOf(word, first), fit: 0.97 })
    // A word that many things have is unlikely to be a typo.
    const isCommon = isWhole && this.starts[first + 1] - this.starts[first] > 5
    const most = isRight || isCommon ? 0 : typosIn(word)
    if (most) matches.push(...this.mistyped(word, isBeginning, most))
    return matches.sort((a, b) => b.fit - a.fit)
  }

  /**
   * Compares a word with all others in alphabetical order. Letters that a word shares with the previous one aren't
   * compared again, and once a beginning has too many typos, all words that start with it are skipped.
   */
  private mistyped(word: string, isBeginning: boolean, most: number): Match[] {
    const { words } = this
    const width = word.length + 1
    // The number of typos between the first letters of both words, with one row for each letter of `other`.
    const rows = new Uint8Array(width * 64)
    for (let column = 0; column < width; column++) rows[column] = column
    const matches: Match[] = []
    let before = ''
    for (let index = 0; index < words.length; ) {
      const other = words[index]
      const length = Math.min(other.length, 62)
      let depth = 0
      while (depth < length && other.charCodeAt(depth) === before.charCodeAt(depth)) depth++
      before = other
      let isHopeless = false
      let errors = 99
      // If the word matches the start of a longer one, the remaining letters don't count.
      if (isBeginning)
        for (let row = 1; row <= depth; row++) errors = Math.min(errors, rows[row * width + width - 1])
      while (depth < length && !isHopeless) {
        const least = nextRow(rows, width, word, other, ++depth)
        if (isBeginning) errors = Math.min(errors, rows[depth * width + width - 1])
        // Users rarely make two typos in the first two letters.
        isHopeless = least > (depth < 3 ? Math.min(1, most) : most)
      }
      if (!isHopeless) errors = Math.min(errors, rows[length * width + width - 1])
      const next = isHopeless ? this.endOf(other.slice(0, depth), index) : index + 1
      if (errors && errors <= most)
        matches.push({ from: index, to: next, fit: 0.95 - errors / (word.length + 1) })
      if (isHopeless) before = other.slice(0, depth)
      index = next
    }
    return matches
  }

  private firstFrom(word: string): number {
    let [low, high] = [0, this.words.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (this.words[middle] < word) low = middle + 1
      else high = middle
    }
    return low
  }

  /** The index after the last word with this beginning. The first one is at `start`, if there are any. */
  private endOf(beginning: string, start: number): number {
    if (!this.begins(start, beginning)) return start
    let step = 1
    while (this.begins(start + step, beginning)) step *= 2
    let [low, high] = [start + (step >> 1), start + step]
    while (low + 1 < high) {
      const middle = (low + high) >> 1
      if (this.begins(middle, beginning)) low = middle
      else high = middle
    }
    return low + 1
  }

  private begins(index: number, beginning: string): boolean {
    return index < this.words.length && this.words[index].startsWith(beginning)
  }
}

/** How many typos a word can contain. Short words and numbers have to match exactly. */
function typosIn(word: string): number {
  if (word.length < 4 || /\d/.test(word)) return 0
  return word.length < 8 ? 1 : 2
}

/** Fills the row of a letter. An extra, missing, or wrong letter counts as one typo, and so do two swapped ones. */
function nextRow(rows: Uint8Array, width: number, word: string, other: string, depth: number): number {
  const [row, above] = [depth * width, (depth - 1) * width]
  const letter = other.charCodeAt(depth - 1)
  rows[row] = depth
  let least = depth
  for (let column = 1; column < width; column++) {
    const typed = word.charCodeAt(column - 1)
    let errors = Math.min(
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
      errors = Math.min(errors, rows[above - width + column - 2] + 1)
    rows[row + column] = errors
    if (errors < least) least = errors
  }
  return least
}

function compare(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0
}
