import type Geometry from 'corvane/geometry/Geometry'
import { project } from 'corvane/geometry/projection'
import type Graphic from 'corvane/graphic'
import { whenProjectable } from 'corvane/map/reproject'
import request from 'corvane/request'
import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'
import repeat from 'toolkit/repeat'
import { centerOf } from './buffers'
import getWeatherIcon, { isNight } from './getWeatherIcon'
import type IncidentWidget from './IncidentWidget'
import InfoTab, { type Tab } from './InfoTab'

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

const wgs84 = { wkid: 4326 }
const weekdays = ['SUN', 'MON', 'TUE', 'WED', 'THU', 'FRI', 'SAT'] as const
/** Milliseconds. */
const requestTimeout = 30_000
/** Milliseconds after which the weather is requested again, because an incident can last all day. */
const refreshInterval = 15 * 60_000

/** The weather at the incident, now and in the next days. */
export default class WeatherInfo extends InfoTab {
  constructor(tab: Tab, parent: IncidentWidget) {
    super(tab, parent)
    this.own(repeat(refreshInterval, () => parent.updateTab(tab)))
  }

  updateForIncident({ geometry }: Graphic): void {
    const { url = '', label } = this.tab
    this.domNode.replaceChildren()
    if (this.parent.variant.hasWeatherImages && label !== 'Weather') {
      void this.load(
        () => this.loadImage(url, label || this.parent.nls.weather),
        (image) => this.domNode.append(image),
        this.domNode,
      )
      return
    }
    void this.load(
      (signal) => this.requestReport(url, geometry as Geometry, signal),
      (report) => this.show(report),
      this.domNode,
    )
  }

  private async loadImage(src: string, alt: string): Promise<HTMLElement> {
    const image = make('img', 'picture', { src, alt })
    await image.decode().catch((cause) => {
      throw new Error(loadingTexts.failed, { cause })
    })
    return image
  }

  private async requestReport(serviceUrl: string, geometry: Geometry, signal: AbortSignal): Promise<Report> {
    const center = centerOf(geometry)
    const location = await whenProjectable([center.spatialReference, wgs84], () => project(center, wgs84))
    const { x, y } = location.normalize()
    const { variant, domNode } = this.parent
    const url = `${serviceUrl}${variant.sendsElementId ? `&callbackNode=${domNode.id}` : ''}&q=${y},${x}`
    const options = { signal, timeout: requestTimeout, useProxy: false }
    const { data } = await request<{ data?: Report }>({ url, ...options })
    if (!data?.current_condition && !data?.weather) throw new Error(loadingTexts.failed)
    return data
  }

  private show({ current_condition: [now] = [], weather = [], notice }: Report): void {
    const { nls } = this.parent
    const atNight = isNight(now?.localObsDateTime)
    const createIcon = (code?: string) => this.createIcon(code, atNight)
    const content = this.makeElement('div', '_tabPanelContent')
    if (now) {
      const wind = make('span', 'wind', { textContent: now.winddir16Point ?? '' })
      content.append(
        this.createColumn(nls.now, createIcon(now.weatherCode), `${now.temp_F}°`),
        this.createColumn(nls.wind, wind, `${now.windspeedMiles} MPH`),
      )
    }
    for (const day of weather) {
      const highest = day.tempMaxF || day.maxtempF
      const lowest = day.tempMinF || day.mintempF
      const code = day.weatherCode || day.hourly?.[0]?.weatherCode
      content.append(this.createColumn(this._getDay(day.date), createIcon(code), `${highest}° | ${lowest}°`))
    }
    const last = this.makeElement('div', 'colSmall')
    last.classList.add(`${this.parent.variant.classPrefix}colLast`)
    last.append(notice ? make('span', '', { textContent: notice }) : createCredit())
    content.append(last)
    this.domNode.replaceChildren(content)
  }

  private createColumn(title: string, icon: HTMLElement, textContent: string): HTMLElement {
    const column = this.makeElement('div', 'colSmall')
    column.append(make('div', 'label', { textContent: title }), icon, make('div', 'figure', { textContent }))
    return column
  }

  private createIcon(code: string | undefined, atNight: boolean): HTMLElement {
    const { alt, file } = getWeatherIcon(code, atNight)
    return make('img', '', { src: `${this.parent.folderUrl}images/w/${file}`, alt, title: alt })
  }

  /** The weekday of a date such as "2016-02-29". */
  _getDay(date: string): string {
    const [year, month, day] = date.split('-').map(Number)
    return this.parent.nls[weekdays[new Date(year!, month! - 1, day).getDay()]!]
  }
}

function createCredit(): HTMLElement {
  const node = make('span', '', { textContent: 'Powered by ' })
  const link = { href: 'https://www.worldweatheronline.com/', target: '_blank', rel: 'noopener' }
  node.append(make('a', '', { ...link, title: 'Free Weather API', textContent: 'World Weather Online' }))
  return node
}
