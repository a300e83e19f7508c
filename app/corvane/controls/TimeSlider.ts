import '../css/TimeSlider.css'
import { dateFormat } from 'toolkit/formats'
import make from 'toolkit/make'
import jsapi from '../nls/jsapi'
import TimeExtent from '../TimeExtent'
import _EventedWidget from './_EventedWidget'
import { createStopsByCount, createStopsByInterval } from './timeSlider/stops'
import { getStartOfUnit } from './timeSlider/units'

export interface TimeSliderOptions {
  /** With two thumbs, leave out data at exactly the first or the last moment. */
  excludeDataAtTrailingThumb?: boolean
  excludeDataAtLeadingThumb?: boolean
  /** With one thumb, it marks a moment instead of all the time up to it. */
  createTimeInstants?: boolean
}

const template = `
<div class="corvaneTimeSlider" role="group" aria-label="\${title}">
  <button type="button" class="tsButton" data-attach-point="playPauseBtn"></button>
  <div class="tsTmp">
    <div class="ts" data-attach-point="_ts">
      <div class="tsTicks" data-attach-point="_timeSliderTicks"></div>
      <div class="tsSpan"></div>
    </div>
    <div class="tsLabels" aria-hidden="true" data-attach-point="_timeSliderLabels"></div>
  </div>
  <button type="button" class="tsButton tsPrevButton" title="\${NLS_previous}" aria-label="\${NLS_previous}" data-attach-point="previousBtn"></button>
  <button type="button" class="tsButton tsNextButton" title="\${NLS_next}" aria-label="\${NLS_next}" data-attach-point="nextBtn"></button>
</div>`

/** Milliseconds after which playing continues, even if the map isn't complete. */
const maxWait = 10_000

const texts = jsapi.widgets.timeSlider

/** Plays through a list of dates, with one thumb for the time up to it or two for the time between them. */
export default class TimeSlider extends _EventedWidget<{ 'time-extent-change': TimeExtent }> {
  override readonly declaredClass = 'corvane.controls.TimeSlider'
  onTimeExtentChange = this.hook<[timeExtent: TimeExtent]>('time-extent-change')
  timeStops: Date[] = []
  fullTimeExtent: TimeExtent | null = null
  thumbCount = 1
  thumbIndexes = [0, 1]
  loop = false
  playing = false
  /** While this returns true, playing waits for the map to be complete. */
  isWaiting: () => boolean = () => false
  playPauseBtn = this.attached<HTMLButtonElement>('playPauseBtn')
  previousBtn = this.attached<HTMLButtonElement>('previousBtn')
  nextBtn = this.attached<HTMLButtonElement>('nextBtn')
  _timeIntervalUnits = ''
  #options: TimeSliderOptions
  #track = this.attached('_ts')
  #thumbs: HTMLInputElement[] = []
  #stepInterval = 1000
  #tickCount: number | null = null
  #timer = 0

  constructor(options?: TimeSliderOptions | null, node?: HTMLElement | string | null) {
    super({ template, texts }, node)
    this.#options = options ?? {}
    this.listen(this.playPauseBtn, 'click', () => (this.playing ? this.pause() : this.play()))
    this.listen(this.previousBtn, 'click', () => this._bumpSlider(-1))
    this.listen(this.nextBtn, 'click', () => this._bumpSlider(1))
    this.listen(this.#track, 'pointerdown', (event) => this.#handlePress(event))
    this.own({ remove: () => clearInterval(this.#timer) })
    this.#updatePlayButton()
  }

  override startup(): void {
    super.startup()
    this._createSlider()
  }

  createTimeStopsByCount(timeExtent: TimeExtent, count = 10): void {
    const range = getRange(timeExtent)
    if (!range) return
    this.fullTimeExtent = new TimeExtent(...range)
    this.setTimeStops(createStopsByCount(...range, count))
  }

  /** The last stop may lie beyond the end, so that the intervals are whole. */
  createTimeStopsByTimeInterval(
    timeExtent: TimeExtent,
    count = 1,
    unit = 'corvaneTimeUnitsDays',
    { resetStartTime }: { resetStartTime?: boolean } = {},
  ): void {
    const range = getRange(timeExtent)
    if (!range) return
    const end = range[1]
    const start = resetStartTime === true ? getStartOfUnit(range[0], unit) : range[0]
    const stops = createStopsByInterval(start, end, count, unit)
    if (!stops.length) {
      console.error(texts.NLS_invalidTimeInterval)
      return
    }
    this.fullTimeExtent = new TimeExtent(start, end)
    this._timeIntervalUnits = unit
    this.setTimeStops(stops)
  }

  setTimeStops(timeStops: Date[]): void {
    this.timeStops = timeStops
    this.fullTimeExtent ??= new TimeExtent(timeStops[0], timeStops.at(-1))
    this.#rebuild()
  }

  setThumbCount(count: number): void {
    this.thumbCount = count === 2 ? 2 : 1
    this.#rebuild()
  }

  /** The index of each thumb's stop. Without a second index, the second thumb is one stop after the first. */
  setThumbIndexes(indexes: number[]): void {
    this.thumbIndexes = indexes
    if (this.started) this._initializeThumbs()
  }

  /** Milliseconds from one step to the next while playing. */
  setThumbMovingRate(rate: number): void {
    if (!(rate > 0)) return
    this.#stepInterval = rate
    if (this.playing) this.#startTimer()
  }

  /** With 0, there are no ticks. By default, there is one for each stop. */
  setTickCount(count: number): void {
    this.#tickCount = count
    this.#rebuild()
  }

  setLoop(loop: boolean): void {
    this.loop = loop
  }

  play(): void {
    if (this.timeStops.length < 2) return
    this.playing = true
    this.#startTimer()
    this.#updatePlayButton()
    this._bumpSlider(1)
  }

  pause(): void {
    this.playing = false
    clearInterval(this.#timer)
    this.#updatePlayButton()
  }

  #startTimer(): void {
    clearInterval(this.#timer)
    let waited = 0
    this.#timer = window.setInterval(() => {
      waited += this.#stepInterval
      if (this.isWaiting() && waited < maxWait) return
      waited = 0
      this._bumpSlider(1)
    }, this.#stepInterval)
  }

  #updatePlayButton(): void {
    const button = this.playPauseBtn
    button.classList.toggle('tsPauseButton', this.playing)
    button.classList.toggle('tsPlayButton', !this.playing)
    button.title = button.ariaLabel = this.playing ? texts.NLS_pause : texts.NLS_play
  }

  #rebuild(): void {
    if (this.started) this._createSlider()
  }

  _createSlider(): void {
    const { timeStops } = this
    const last = timeStops.length - 1
    for (const thumb of this.#thumbs) thumb.remove()
    this.#thumbs = Array.from({ length: this.thumbCount }, () => {
      const range = { type: 'range', min: '0', max: String(Math.max(0, last)) }
      const thumb = make('input', '', { ...range, disabled: last < 1 })
      thumb.addEventListener('input', () => this.#handleMove())
      return thumb
    })
    this.#track.append(...this.#thumbs)
    this.#track.classList.toggle('tsInstant', this.thumbCount === 1 && !!this.#options.createTimeInstants)
    for (const button of [this.playPauseBtn, this.previousBtn, this.nextBtn]) button.disabled = last < 1

    const ticks = Array.from({ length: this.#tickCount ?? timeStops.length }, () => make('i'))
    this.attached('_timeSliderTicks').replaceChildren(...ticks)
    const labels = last < 1 ? [] : describeEnds(timeStops[0]!, timeStops[last]!)
    this.attached('_timeSliderLabels').replaceChildren(
      ...labels.map((textContent) => make('span', '', { textContent })),
    )
    this._initializeThumbs()
  }

  /** Moves thumbs with invalid indexes to the ends, and never puts the second one before the first. */
  _initializeThumbs(): void {
    const last = this.timeStops.length - 1
    if (last < 0) return
    const [first = 0, second = first + 1] = this.thumbIndexes
    const low = first >= 0 && first <= last ? first : 0
    const high = Math.max(low, second >= 0 && second <= last ? second : last)
    this.#moveTo(this.thumbCount === 2 ? [low, high] : [low])
  }

  #moveTo(indexes: number[]): void {
    for (const [i, thumb] of this.#thumbs.entries()) thumb.value = String(indexes[i])
    this.#report()
  }

  /** Call this when the user moves a thumb: the time until the next step of playing starts over. */
  #handleMove(): void {
    if (this.playing) this.#startTimer()
    this.#report()
  }

  /** The thumbs may pass each other; the lower one is always the start. */
  #report(): void {
    const { timeStops } = this
    const thumbs = [...this.#thumbs].sort((a, b) => a.valueAsNumber - b.valueAsNumber)
    this.thumbIndexes = thumbs.map((thumb) => thumb.valueAsNumber)
    const names = thumbs.length === 2 ? [texts.NLS_from, texts.NLS_to] : [texts.NLS_time]
    for (const [i, thumb] of thumbs.entries()) {
      thumb.ariaLabel = names[i]!
      thumb.ariaValueText = describe(timeStops[thumb.valueAsNumber]!)
    }
    const last = Math.max(1, timeStops.length - 1)
    const [from, to] = thumbs.length === 2 ? this.thumbIndexes : [0, this.thumbIndexes[0]]
    this.#track.style.setProperty('--from', String(from! / last))
    this.#track.style.setProperty('--to', String(to! / last))
    this.onTimeExtentChange(this.getCurrentTimeExtent()!)
  }

  /** With two thumbs, clicks between them reach the track, and move the nearer thumb. */
  #handlePress({ target, clientX, button }: PointerEvent): void {
    if (button !== 0 || this.#thumbs.length < 2 || this.#thumbs.includes(target as HTMLInputElement)) return
    const { left, width } = this.#track.getBoundingClientRect()
    const trackWidth = width - Number.parseFloat(getComputedStyle(this.#track).getPropertyValue('--thumb'))
    const fraction = (clientX - left - (width - trackWidth) / 2) / trackWidth
    const isRightToLeft = getComputedStyle(this.#track).direction === 'rtl'
    const last = this.timeStops.length - 1
    const index = Math.min(last, Math.max(0, Math.round((isRightToLeft ? 1 - fraction : fraction) * last)))
    const getDistance = (thumb: HTMLInputElement) => Math.abs(thumb.valueAsNumber - index)
    const [first, second] = this.#thumbs as [HTMLInputElement, HTMLInputElement]
    const thumb = getDistance(first) <= getDistance(second) ? first : second
    thumb.value = String(index)
    this.#handleMove()
  }

  /** Moves all thumbs by this many stops. At the end, playing starts over or stops. */
  _bumpSlider(count: number): void {
    const last = this.timeStops.length - 1
    const [low, high] = [this.thumbIndexes[0]!, this.thumbIndexes.at(-1)!]
    if (count < 0 ? low > 0 : high < last) {
      const steps = Math.min(Math.max(count, -low), last - high)
      this.#moveTo(this.thumbIndexes.map((index) => index + steps))
    } else if (this.playing && this.loop) this.#moveTo(this.thumbIndexes.map((index) => index - low))
    else if (this.playing) this.pause()
  }

  /** The time that the thumbs select, or null if there are no stops. */
  getCurrentTimeExtent(): TimeExtent | null {
    const { timeStops, fullTimeExtent, thumbIndexes, thumbCount } = this
    if (!timeStops.length) return null
    const [low, high] = [timeStops[thumbIndexes[0]!], timeStops[thumbIndexes.at(-1)!]]
    if (thumbCount === 2) return this._adjustTimeExtent(new TimeExtent(low, high))
    return new TimeExtent(this.#options.createTimeInstants ? low : fullTimeExtent!.startTime, low)
  }

  _adjustTimeExtent(timeExtent: TimeExtent): TimeExtent {
    const [start, end] = timeExtent.toJson() as [number, number]
    if (start === end) return timeExtent
    const { excludeDataAtTrailingThumb, excludeDataAtLeadingThumb } = this.#options
    return new TimeExtent(
      start + (excludeDataAtTrailingThumb ? 1000 : 0),
      end - (excludeDataAtLeadingThumb ? 1000 : 0),
    )
  }
}

function getRange({ startTime, endTime }: Partial<TimeExtent> = {}): [start: Date, end: Date] | null {
  if (startTime && endTime && startTime <= endTime) return [startTime, endTime]
  console.error(texts.NLS_invalidTimeExtent)
  return null
}

/** Two dates, or within one day two times, just precise enough to be distinguished. */
function describeEnds(...ends: [start: Date, end: Date]): string[] {
  const styles = [{ dateStyle: 'medium' }, { timeStyle: 'short' }, { timeStyle: 'medium' }] as const
  const texts = styles.map((style) => ends.map((date) => dateFormat(style).format(date)))
  return texts.find(([start, end]) => start !== end) ?? texts[0]!
}

function describe(date: Date): string {
  return dateFormat({ dateStyle: 'long', timeStyle: 'short' }).format(date)
}
