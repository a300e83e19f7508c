import type Geometry from 'corvane/geometry/Geometry'
import { project } from 'corvane/geometry/projection'
import type Graphic from 'corvane/graphic'
import { whenProjectable } from 'corvane/map/inReference'
import request from 'corvane/request'
import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'
import repeat from 'toolkit/repeat'
import { middleOf } from './around'
import type IncidentWidget from './IncidentWidget'
import InfoTab, { type Tab } from './InfoTab'
import weatherSign, { isNight } from './weatherSigns'

interface Day {
  date: string
  tempMaxF?: string
  maxtempF?: string
  tempMinF?: string
  mintempF?: string
  weatherCode?: string
  hourly?: { weatherCode?: string }[]
}

interface Report {
  current_condition?: {
    localObsDateTime?: string
    temp_F?: string
    weatherCode?: string
    winddir16Point?: string
    windspeedMiles?: string
  }[]
  weather?: Day[]
  /** The source of the report, if the service provides it. */
  notice?: string
}

const degrees = { wkid: 4326 }
const weekdays = ['SUN', 'MON', 'TUE', 'WED', 'THU', 'FRI', 'SAT'] as const
/** Milliseconds. */
const patience = 30_000
/** Milliseconds after which the weather is requested again, because an incident can last all day. */
const lifetime = 15 * 60_000

/** The weather at the incident, now and in the next days. */
export default class WeatherInfo extends InfoTab {
  constructor(tab: Tab, parent: IncidentWidget) {
    super(tab, parent)
    this.own(repeat(lifetime, () => parent.renew(tab)))
  }

  updateForIncident({ geometry }: Graphic): void {
    const { url = '', label } = this.tab
    this.domNode.replaceChildren()
    if (this.parent.twin.hasWeatherPictures && label !== 'Weather') {
      void this.load(
        () => this.loadPicture(url, label || this.parent.nls.weather),
        (picture) => this.domNode.append(picture),
        this.domNode,
      )
      return
    }
    void this.load(
      (signal) => this.ask(url, geometry as Geometry, signal),
      (report) => this.show(report),
      this.domNode,
    )
  }

  private async loadPicture(src: string, alt: string): Promise<HTMLElement> {
    const picture = make('img', 'picture', { src, alt })
    await picture.decode().catch((cause) => {
      throw new Error(loadingTexts.failed, { cause })
    })
    return picture
  }

  private async ask(service: string, geometry: Geometry, signal: AbortSignal): Promise<Report> {
    const middle = middleOf(geometry)
    const place = await whenProjectable([middle.spatialReference, degrees], () => project(middle, degrees))
    const { x, y } = place.normalize()
    const { twin, domNode } = this.parent
    const url = `${service}${twin.namesElement ? `&callbackNode=${domNode.id}` : ''}&q=${y},${x}`
    const options = { signal, timeout: patience, useProxy: false }
    const { data } = await request<{ data?: Report }>({ url, ...options })
    if (!data?.current_condition && !data?.weather) throw new Error(loadingTexts.failed)
    return data
  }

  private show({ current_condition: [now] = [], weather = [], notice }: Report): void {
    const { nls } = this.parent
    const atNight = isNight(now?.localObsDateTime)
    const sign = (code?: string) => this.sign(code, atNight)
    const content = this.part('div', '_tabPanelContent')
    if (now) {
      const wind = make('span', 'wind', { textContent: now.winddir16Point ?? '' })
      content.append(
        this.column(nls.now, sign(now.weatherCode), `${now.temp_F}°`),
        this.column(nls.wind, wind, `${now.windspeedMiles} MPH`),
      )
    }
    for (const day of weather) {
      const highest = day.tempMaxF || day.maxtempF
      const lowest = day.tempMinF || day.mintempF
      const code = day.weatherCode || day.hourly?.[0]?.weatherCode
      content.append(this.column(this._getDay(day.date), sign(code), `${highest}° | ${lowest}°`))
    }
    const last = this.part('div', 'colSmall')
    last.classList.add(`${this.parent.twin.classes}colLast`)
    last.append(notice ? make('span', '', { textContent: notice }) : credit())
    content.append(last)
    this.domNode.replaceChildren(content)
  }

  private column(title: string, sign: HTMLElement, textContent: string): HTMLElement {
    const column = this.part('div', 'colSmall')
    column.append(make('div', 'label', { textContent: title }), sign, make('div', 'figure', { textContent }))
    return column
  }

  private sign(code: string | undefined, atNight: boolean): HTMLElement {
    const { alt, file } = weatherSign(code, atNight)
    return make('img', '', { src: `${this.parent.folderUrl}images/w/${file}`, alt, title: alt })
  }

  /** The weekday of a date such as "2016-02-29". */
  _getDay(date: string): string {
    const [year, month, day] = date.split('-').map(Number)
    return this.parent.nls[weekdays[new Date(year!, month! - 1, day).getDay()]!]
  }
}

function credit(): HTMLElement {
  const node = make('span', '', { textContent: 'Powered by ' })
  const link = { href: 'https://www.worldweatheronline.com/', target: '_blank', rel: 'noopener' }
  node.append(make('a', '', { ...link, title: 'Free Weather API', textContent: 'World Weather Online' }))
  return node
}
