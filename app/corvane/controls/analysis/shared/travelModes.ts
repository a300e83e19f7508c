import { locale } from 'toolkit/i18n'
import { escapeHTML } from 'toolkit/template'
import type FeatureSet from '../../../tasks/FeatureSet'
import Geoprocessor from '../../../tasks/Geoprocessor'
import type TravelMode from '../../../tasks/TravelMode'
import type { SelectOption } from '../form/Select'
import type ToolControl from './ToolControl'
import type { PortalSelf } from './ToolControl'
import getAnalysisTexts from './texts'

type Unit = 'Time' | 'Distance' | 'Other'
type TravelWidget = Pick<ToolControl, 'get' | 'portalUrl' | 'signInPromise' | '_getSelf' | 'emit'>

/** A way to measure distances. Without a travel mode, it is a straight line. */
export interface TravelOption extends SelectOption {
  value: string
  /** The kind of travel, whatever the mode's name is. For example, "DrivingTime". */
  kind: string
  travelMode?: TravelMode
  modei18nKey?: string
  units?: Unit
}

export interface TravelOptions {
  selectWidget: {
    removeOption(): void
    addOption(options: TravelOption[]): void
    set(name: 'value', value: string): void
  }
  widget: TravelWidget
  allowmode?: 'all' | 'time' | 'distance' | 'other'
  addStraightLine?: boolean
  /** Replaces the spaces of a mode's name in its value. */
  separator?: string
  enableTravelModes?: boolean
  selectDefaultMode?: boolean
  value?: string
}

/** Loaded once per page. */
export const travelModeCache: { travelModes: TravelMode[]; defaultTravelModeId?: string } = {
  travelModes: [],
}

export async function getTravelModes({ widget }: { widget?: TravelWidget } = {}): Promise<TravelMode[]> {
  if (travelModeCache.travelModes.length) return travelModeCache.travelModes
  if (!widget) throw new Error('Missing parameter: params.widget required parameter')
  await widget.signInPromise
  const helperServices = widget.get('helperServices') as PortalSelf['helperServices']
  const services = helperServices?.['routingUtilities']
    ? helperServices
    : (await widget._getSelf(widget.portalUrl)).helperServices
  const url = services?.['routingUtilities']?.url
  if (!url) throw new Error('Missing Routing Utility Service to get Travel Modes')
  const [modes, defaultMode] = await new Geoprocessor(`${url}/GetTravelModes`).execute({
    locale: locale.current,
  })
  const features = (modes?.value as FeatureSet | null)?.features ?? []
  travelModeCache.travelModes = features.map(({ attributes }) => JSON.parse(String(attributes['TravelMode'])))
  if (defaultMode?.paramName === 'defaultTravelMode')
    travelModeCache.defaultTravelModeId = defaultMode.value as string
  return travelModeCache.travelModes
}

/** Offers the travel modes. If they can't be loaded, only the straight line is offered. */
export async function populateTravelModes(options: TravelOptions): Promise<void> {
  const { selectWidget, widget, addStraightLine, value } = options
  if (!selectWidget || !widget) return
  const travelOptions = addStraightLine ? [createStraightLineOption()] : []
  try {
    const modes = await getTravelModes({ widget })
    travelOptions.push(...modes.flatMap((mode) => createOption(mode, options) ?? []))
  } catch (error) {
    console.warn("The travel modes can't be read.", error)
    if (!travelOptions.length) return
  }
  selectWidget.removeOption()
  selectWidget.addOption(travelOptions)
  if (value) selectWidget.set('value', value)
  widget.emit('travelmodes-added', { travelOptions })
}

function createStraightLineOption(): TravelOption {
  const text = getAnalysisTexts().straightLineDistance
  return {
    value: 'StraightLine',
    kind: 'StraightLine',
    ...createLabel('corvaneStraightLineDistanceIcon', text),
  }
}

const categories: Record<string, string> = { AUTOMOBILE: 'Driving', TRUCK: 'Trucking', WALK: 'Walking' }

function createOption(travelMode: TravelMode, options: TravelOptions): TravelOption | null {
  const { allowmode = 'all', separator = '', enableTravelModes, selectDefaultMode } = options
  const { id, name, type = '' } = travelMode
  const units = getUnit(travelMode)
  if (allowmode !== 'all' && allowmode !== units.toLowerCase()) return null
  const category = Object.hasOwn(categories, type) ? categories[type]! : 'Other'
  const value = name.replace(/\s/g, () => separator)
  const kind = `${category}${units}`
  return {
    ...createLabel(`corvane${kind}Icon`, name),
    value: allowmode === 'all' ? value : value.replace(units, ''),
    kind,
    travelMode,
    disabled: enableTravelModes === false,
    modei18nKey: category.toLowerCase(),
    units,
    ...(selectDefaultMode && id != null && id === travelModeCache.defaultTravelModeId && { selected: true }),
  }
}

function getUnit({ impedanceAttributeName, timeAttributeName, distanceAttributeName }: TravelMode): Unit {
  if (impedanceAttributeName === timeAttributeName) return 'Time'
  return impedanceAttributeName === distanceAttributeName ? 'Distance' : 'Other'
}

function createLabel(icon: string, text: string) {
  return { label: `<span class="bufferIcon ${icon}"></span>${escapeHTML(text)}`, text }
}
