/*
 * Checks which stops a time slider creates, which extents it reports when moved or played, and how
 * it labels its ends. Tests that need thumbs call open(), which starts a ten-stop slider and logs
 * each reported extent as two UTC days of the month, so index 5 appears as '06'. The slider
 * variable is shared and afterEach destroys what it holds, so each test must assign one.
 */
import { afterEach, expect, it, vi } from 'vitest'
import TimeExtent from '../TimeExtent'
import TimeSlider, { type TimeSliderOptions } from './TimeSlider'

const day = (text: string) => new Date(`2025-03-${text}Z`)
const formatDates = (dates: (Date | null)[]) => dates.map((date) => date?.toISOString().slice(0, 16))

let slider: TimeSlider
let log: string[][]
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  slider.destroy()
})

/** Ten stops, from the 1st of March to the 10th. */
function open(thumbCount = 2, options: TimeSliderOptions = {}) {
  slider = new TimeSlider(options)
  slider.setThumbCount(thumbCount)
  slider.createTimeStopsByCount(new TimeExtent(day('01T00:00'), day('10T00:00')), 10)
  // startup() reports at once, so the log and its listener must come first: two thumbs begin with
  // ['01', '02'], one with ['01', '01'].
  log = []
  slider.on('time-extent-change', ({ startTime, endTime }) =>
    log.push([startTime, endTime].map((date) => date!.toISOString().slice(8, 10))),
  )
  slider.placeAt(document.body).startup()
}

const thumbs = () => [...slider.domNode.querySelectorAll<HTMLInputElement>('input')]
const drag = (thumb: number, index: number) => {
  // Setting the value from code fires no event, so the input event is dispatched by hand.
  thumbs()[thumb]!.valueAsNumber = index
  thumbs()[thumb]!.dispatchEvent(new Event('input'))
}

// A stop is added past the end only if needed: 10:00 leads to 12:00, but 08:00 is hit exactly.
// Months shorter than the start's day use their last day without losing it: 31, 28, 31, 30.
it.each([
  [4, 'Hours', '2025-03-01T00:00', '2025-03-01T10:00', ['01T00', '01T04', '01T08', '01T12']],
  [4, 'Hours', '2025-03-01T00:00', '2025-03-01T08:00', ['01T00', '01T04', '01T08']],
  [1, 'Months', '2025-01-31T00:00', '2025-04-30T00:00', ['31T00', '28T00', '31T00', '30T00']],
  [1, 'Years', '2024-02-29T00:00', '2026-01-01T00:00', ['29T00', '28T00', '28T00']],
])('makes a stop every %s %s', (count, unit, start, end, stops) => {
  slider = new TimeSlider()
  const extent = new TimeExtent(new Date(`${start}Z`), new Date(`${end}Z`))
  slider.createTimeStopsByTimeInterval(extent, count, `corvaneTimeUnits${unit}`)
  expect(slider.timeStops.map((date) => date.toISOString().slice(8, 13))).toEqual(stops)
})

// These dates have no Z and are parsed as local time. Where clocks go back on Nov 2, a fixed step
// of 24 hours would give 23:00 that same day instead of midnight on Nov 3.
it.each([
  ['Months', 'Jul 1 2025', ['Jul 1', 'Aug 1', 'Sep 1', 'Oct 1', 'Nov 1', 'Dec 1']],
  ['Days', 'Nov 1 2025', ['Nov 1', 'Nov 2', 'Nov 3', 'Nov 4', 'Nov 5', 'Nov 6']],
  ['Weeks', 'Mar 2 2025', ['Mar 2', 'Mar 9', 'Mar 16', 'Mar 23', 'Mar 30', 'Apr 6']],
])("%s start at midnight in the user's time zone, even when the clocks change", (unit, start, stops) => {
  slider = new TimeSlider()
  const extent = new TimeExtent(new Date(start), new Date('Dec 31 2025'))
  slider.createTimeStopsByTimeInterval(extent, 1, `corvaneTimeUnits${unit}`)
  expect(slider.timeStops.slice(0, 6)).toEqual(stops.map((stop) => new Date(`${stop} 2025`)))
})

it.each([
  ['Minutes', '2017-02-15T13:45'],
  ['Hours', '2017-02-15T13:00'],
  ['Days', '2017-02-15T00:00'],
  ['Weeks', '2017-02-12T13:45'],
  ['Months', '2017-02-01T00:00'],
  ['Years', '2017-02-15T13:45'],
  ['Decades', '2010-02-15T13:45'],
  ['Centuries', '2000-02-15T13:45'],
])('can round the start down to whole %s', (unit, start) => {
  slider = new TimeSlider()
  const extent = new TimeExtent(new Date('2017-02-15T13:45:30Z'), new Date('2017-02-15T13:50:00Z'))
  slider.createTimeStopsByTimeInterval(extent, 1, `corvaneTimeUnits${unit}`, { resetStartTime: true })
  expect(formatDates([slider.timeStops[0]!, slider.fullTimeExtent!.startTime])).toEqual([start, start])
})

it('keeps its stops if it is given invalid ones, and never creates too many', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  open()
  const before = slider.timeStops
  const extent = new TimeExtent(day('01T00:00'), day('10T00:00'))
  slider.createTimeStopsByCount(new TimeExtent(day('01T00:00'), null), 4)
  slider.createTimeStopsByTimeInterval(extent, 0, 'corvaneTimeUnitsDays')
  slider.createTimeStopsByTimeInterval(extent, 1, 'corvaneTimeUnitsUnknown')
  expect(error).toHaveBeenCalledTimes(3)
  // Rejected calls return before setTimeStops, so this is still the same array, not an equal copy.
  expect(slider.timeStops).toBe(before)
  slider.createTimeStopsByTimeInterval(extent, 1, 'corvaneTimeUnitsMilliseconds')
  // Nine days hold 777,600,000 milliseconds, so the steps must grow for so few stops to reach the
  // end.
  expect(slider.timeStops.length).toBeLessThan(10_000)
  expect(slider.timeStops.at(-1)! >= extent.endTime!).toBe(true)
})

it('reports the time between its thumbs, which may pass each other', () => {
  open()
  // The second index may not precede the first, so 2 is raised to 5. Below, -1 and 99 are out of
  // range and become the ends, 0 and 9.
  slider.setThumbIndexes([5, 2])
  slider.setThumbIndexes([-1, 99])
  drag(0, 9)
  drag(1, 3)
  expect(log).toEqual([
    ['01', '02'],
    ['06', '06'],
    ['01', '10'],
    ['10', '10'],
    ['04', '10'],
  ])
  expect(thumbs().map(({ ariaLabel }) => ariaLabel)).toEqual(['To', 'From'])
  // Descriptions use local time: index 3 is midnight UTC on March 4, still March 3 in zones behind
  // UTC.
  expect(thumbs()[1]!.ariaValueText).toContain('March 3, 2025')
})

it('with one thumb, reports the time up to it, or only its moment', () => {
  open(1)
  drag(0, 4)
  expect(log).toEqual([
    ['01', '01'],
    ['01', '05'],
  ])
  // afterEach sees only the last slider, so the first is destroyed here.
  slider.destroy()
  open(1, { createTimeInstants: true })
  drag(0, 4)
  expect(log.at(-1)).toEqual(['05', '05'])
})

it('can leave out the moments at the thumbs, unless they are the same', () => {
  open(2, { excludeDataAtTrailingThumb: true, excludeDataAtLeadingThumb: true })
  const seconds = () =>
    slider
      .getCurrentTimeExtent()!
      .toJson()
      .map((time) => new Date(time!).getUTCSeconds())
  expect(seconds()).toEqual([1, 59])
  slider.setThumbIndexes([3, 3])
  // Equal moments are left alone; moving each by a second would put the start after the end.
  expect(seconds()).toEqual([0, 0])
})

it('plays to the end, repeats if set to, and waits for slow data', () => {
  vi.useFakeTimers()
  open()
  slider.setThumbMovingRate(100)
  slider.setThumbIndexes([5, 7])
  slider.playPauseBtn.click()
  // The click itself already moved the thumbs from [5, 7] to [6, 8]; this first tick brings them
  // to [7, 9], the end.
  vi.advanceTimersByTime(100)
  expect(log.at(-1)).toEqual(['08', '10'])
  slider.setLoop(true)
  vi.advanceTimersByTime(100)
  expect(log.at(-1)).toEqual(['01', '03'])
  let isSlow = true
  slider.isWaiting = () => isSlow
  vi.advanceTimersByTime(500)
  expect(log.at(-1)).toEqual(['01', '03'])
  isSlow = false
  slider.setLoop(false)
  // Seven ticks lead from [0, 2] to [7, 9], and the eighth finds no room and pauses.
  vi.advanceTimersByTime(5000)
  expect([slider.playing, log.at(-1)]).toEqual([false, ['08', '10']])

  const { length } = log
  slider.nextBtn.click()
  expect(log).toHaveLength(length)
  slider.previousBtn.click()
  slider.play()
  slider.destroy()
  vi.advanceTimersByTime(1000)
  // One entry comes from the previous button and one from play(), which steps immediately;
  // destroy() clears the timer before it can add more.
  expect(log).toHaveLength(length + 2)
})

it.each([
  ['2025-01-05T10:15', '2025-02-05T10:15', 'Jan 5, 2025 Feb 5, 2025'],
  ['2025-01-05T10:15', '2025-01-05T16:45', '10:15 AM 4:45 PM'],
  ['2025-01-05T10:15:10', '2025-01-05T10:15:20', '10:15:10 AM 10:15:20 AM'],
])('labels its ends so that %s and %s can be distinguished', (start, end, labels) => {
  slider = new TimeSlider()
  slider.createTimeStopsByCount(new TimeExtent(new Date(start), new Date(end)), 5)
  slider.placeAt(document.body).startup()
  const ends = [...slider.domNode.querySelectorAll('.tsLabels > *')].map(({ textContent }) => textContent)
  // Some Intl data puts a narrow no-break space before AM and PM.
  expect(ends.join(' ').replace(/\u202f/g, ' ')).toBe(labels)
})
