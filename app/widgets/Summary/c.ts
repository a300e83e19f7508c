type Part = 'wrapper' | 'left' | 'inner' | 'right' | 'marker'

export interface OdometerCounterOptions {
  /** The number of characters that fit. */
  digitsNumber?: number
  direction?: number
  value?: string | number
  /** The characters in the image, from top to bottom. */
  characterSet?: string
  /** Milliseconds between two steps of the animation, 50 by default. */
  animationDuration?: number
  /** CSS classes for all parts, or for individual ones. */
  extraClassName?: string | Partial<Record<Part, string>>
  onLoad?: () => void
  onValueChanged?: () => void
  charsImageUrl?: string
  markerImageUrl?: string
  /** Image pixels for each CSS pixel. */
  imageDensity?: number
}

/** An image, with its size in CSS pixels. */
type CounterImage = Pick<HTMLImageElement, 'src' | 'width' | 'height'>

const symbols = '-=[]\\;\',./~`!@#$%^&*()_+{}|:"<>?'
const letters = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ'
const digits = '0123456789'
const reverse = (text: string) => [...text].reverse().join('')

/** How long rolling takes by default, and the first time, in milliseconds. */
const defaultDurations = { roll: 1000, first: 100 }

/** Shows a text like a mechanical counter, whose wheels roll to each new value. */
export default class OdometerCounter {
  static readonly ScrollDirection = { Downwards: -1, Mixed: 0, Upwards: 1 } as const
  static readonly DefaultCharacterSets = {
    numericUp: digits,
    numericDown: reverse(digits),
    alphabeticUp: ` ${letters}`,
    alphabeticDown: `${reverse(letters)} `,
    alphanumericUp: `${digits} ${letters}`,
    alphanumericDown: `${reverse(digits)}${reverse(letters)} `,
    calculator: `${digits}.,+-*/= `,
    qwertyKeybord: ` QWERTYUIOPASDFGHJKLZXCVBNM1234567890${symbols}`,
    allCharacters: ` ${letters}${digits}${symbols}`,
  } as const

  readonly wrapperId: string
  value: string | number
  digitsNumber: number
  direction: number
  characterSet: string
  animationDuration: number
  extraClassName: OdometerCounterOptions['extraClassName']
  onLoad: (() => void) | undefined
  onValueChanged: (() => void) | undefined
  charsImageUrl: string | undefined
  markerImageUrl: string | undefined
  digitWidth = 0
  digitHeight = 0
  /** The offset that centers a character in its cell. */
  offsetHeight = 0
  #density: number
  /** From right to left. */
  #cells: HTMLElement[] = []

  constructor(
    readonly wrapper: HTMLElement,
    options: OdometerCounterOptions = {},
  ) {
    this.wrapperId = wrapper.id
    this.digitsNumber = options.digitsNumber || 6
    this.direction = options.direction || OdometerCounter.ScrollDirection.Mixed
    this.characterSet = options.characterSet || OdometerCounter.DefaultCharacterSets.allCharacters
    this.value = options.value || ''
    this.animationDuration = options.animationDuration || 50
    this.extraClassName = options.extraClassName
    this.onLoad = options.onLoad
    this.onValueChanged = options.onValueChanged
    this.charsImageUrl = options.charsImageUrl
    this.markerImageUrl = options.markerImageUrl
    this.#density = options.imageDensity || 1
    wrapper.role = 'img'
    const { charsImageUrl, markerImageUrl } = this
    if (charsImageUrl && markerImageUrl)
      Promise.all([this.loadImage(charsImageUrl), this.loadImage(markerImageUrl)]).then(
        ([characters, marker]) => this.createCells(characters, marker),
        // Without its images, the counter stays empty, but screen readers can still read its value.
        () => undefined,
      )
  }

  get characterNumber(): number {
    return this.characterSet.length
  }

  /** Rolls to a value. `duration` is in milliseconds. */
  setValue(value: string | number, duration?: number): void {
    const old = this.value
    this.value = value
    this.wrapper.ariaLabel = String(value)
    const time = Math.trunc(Number(duration)) > 0 ? duration! : defaultDurations.roll
    const offsets = this.#cells.map(offsetOf)
    for (const [position, cell] of this.#cells.entries())
      this.roll(cell, offsets[position]!, [this.indexAt(old, position), this.indexAt(value, position)], time)
    this.onValueChanged?.()
  }

  private async loadImage(src: string): Promise<CounterImage> {
    const image = new Image()
    image.src = src
    await image.decode()
    return { src: image.src, width: image.width / this.#density, height: image.height / this.#density }
  }

  private createCells(characters: CounterImage, marker: CounterImage): void {
    const { wrapper, characterSet, digitsNumber } = this
    if (!characters.width || !marker.width) return
    this.digitWidth = characters.width
    this.digitHeight = Math.ceil(characters.height / characterSet.length)
    this.offsetHeight = (marker.height - this.digitHeight) / 2
    const markerNode = this.makePart('counter_marker', 'marker', marker)
    this.addClass(wrapper, 'wrapper')
    wrapper.append(markerNode)
    for (let index = 0; index < digitsNumber; index++) {
      const side = index === 0 ? 'left' : index === digitsNumber - 1 ? 'right' : 'inner'
      const cell = this.makePart(`counter_character counter_character_${side}`, side, characters)
      cell.id = `${wrapper.id}_${index}`
      cell.style.width = `${this.digitWidth}px`
      cell.style.height = `${marker.height}px`
      cell.style.top = `${-marker.height}px`
      wrapper.append(cell)
      this.#cells.unshift(cell)
    }
    const width = this.#cells.reduce((sum, cell) => sum + this.digitWidth + edgeWidth(cell), 0)
    for (const { style } of [markerNode, wrapper])
      Object.assign(style, { width: `${width}px`, height: `${marker.height}px` })
    this.onLoad?.()
    this.setValue(this.value, defaultDurations.first)
  }

  private makePart(className: string, part: Part, { src, width, height }: CounterImage) {
    const node = document.createElement('div')
    node.className = className
    this.addClass(node, part)
    node.style.backgroundImage = `url("${src}")`
    node.style.backgroundSize = `${width}px ${height}px`
    return node
  }

  private addClass(node: HTMLElement, part: Part): void {
    const { extraClassName = '' } = this
    const names = typeof extraClassName === 'string' ? extraClassName : (extraClassName[part] ?? '')
    node.classList.add(...names.split(/\s+/).filter(Boolean))
  }

  private roll(
    cell: HTMLElement,
    from: number,
    [oldIndex, newIndex]: [number, number],
    duration: number,
  ): void {
    const { digitHeight, characterSet, offsetHeight } = this
    const to = Math.round(offsetHeight - digitHeight * newIndex)
    const start = from + digitHeight * characterSet.length * this.getStripShift(from, to, newIndex - oldIndex)
    for (const animation of cell.getAnimations()) animation.cancel()
    cell.style.backgroundPosition = `0px ${to}px`
    if (start === to || matchMedia('(prefers-reduced-motion: reduce)').matches) return
    const easing = `steps(${Math.ceil(duration / this.animationDuration)})`
    cell.animate({ backgroundPosition: [`0px ${start}px`, `0px ${to}px`] }, { duration, easing })
  }

  /** By how many lengths of the character strip to shift the start, so that the cell rolls in the right direction. */
  private getStripShift(from: number, to: number, step: number): number {
    const { Upwards, Downwards } = OdometerCounter.ScrollDirection
    if (this.direction === Upwards) return from < to ? 1 : 0
    if (this.direction === Downwards) return from > to ? -1 : 0
    if (Math.abs(step) <= this.characterSet.length / 2) return 0
    return step < 0 ? 1 : -1
  }

  /** The index of a value's character in the strip. `position` counts from the right. */
  private indexAt(value: string | number, position: number): number {
    const { characterSet } = this
    const character = [...String(value)].at(-1 - position)?.toUpperCase()
    const found = character ? characterSet.indexOf(character) : -1
    return [found, characterSet.indexOf(' '), characterSet.indexOf('0'), 0].find((index) => index >= 0)!
  }
}

/** The cell's current offset, even while it's rolling. */
function offsetOf(cell: HTMLElement): number {
  return Number.parseFloat(getComputedStyle(cell).backgroundPositionY) || 0
}

/** The width of a cell's margins and borders, in whole pixels. */
function edgeWidth(cell: HTMLElement): number {
  const { marginLeft, marginRight, borderLeftWidth, borderRightWidth } = getComputedStyle(cell)
  return [marginLeft, marginRight, borderLeftWidth, borderRightWidth].reduce(
    (sum, width) => sum + (Number.parseInt(width, 10) || 0),
    0,
  )
}
