import worldGeocoder from 'corvane/tasks/worldGeocoder'
import BaseVersionManager from 'kesto/shared/BaseVersionManager'
import removeOwnHost from 'kesto/utils/removeOwnHost'
import { type ConfiguredSource, defaults, type LocatorSource, type SearchConfig } from './SearchConfig'

type Geocoder = Partial<LocatorSource> & { sourceCountry?: string }

/** The search settings of older versions. */
interface GeocoderSettings {
  orluneGeocoder?: boolean | Geocoder
  geocoders?: Geocoder[]
  maxLocations?: number
}

const unchanged = (config: SearchConfig) => config

export default class VersionManager extends BaseVersionManager<SearchConfig> {
  override versions = [
    { version: '1.0', upgrader: unchanged },
    { version: '1.1', upgrader: unchanged },
    { version: '1.2', upgrader: unchanged },
    { version: '1.3', upgrader: fromGeocoders },
    {
      version: '1.4',
      upgrader: (config: SearchConfig) => ({ ...config, allPlaceholder: '', showInfoWindowOnSelect: true }),
    },
    {
      version: '2.0beta',
      upgrader: (config: SearchConfig) => ({ ...config, sources: (config.sources ?? []).map(addDefaults) }),
    },
  ]

  override versionOf(config: SearchConfig): string | null {
    return 'geocoder' in config ? null : '1.4'
  }
}

function fromGeocoders({ geocoder }: SearchConfig & { geocoder?: GeocoderSettings }): SearchConfig {
  if (!geocoder) return { sources: [] }
  const { orluneGeocoder: world, geocoders = [], maxLocations } = geocoder
  const toSource = (settings: Geocoder) =>
    ({
      ...settings,
      countryCode: settings.sourceCountry || settings.countryCode || '',
      maxResults: maxLocations || defaults.maxResults,
      type: settings.type || 'locator',
    }) as LocatorSource
  const name = 'Corvane World Geocoder'
  // The builder saves this URL, so it has to work on other servers, too.
  const url = removeOwnHost(worldGeocoder.url)
  const defaultSource = { url, singleLineFieldName: 'SingleLine', name }
  const worldSource =
    world === true
      ? { ...defaultSource, placeholder: name }
      : { ...defaultSource, ...removeEmpty(world || {}) }
  return {
    sources: [
      ...(world ? [{ ...toSource(worldSource), type: 'locator' as const }] : []),
      ...geocoders.map(toSource),
    ],
    upgradeFromGeocoder: true,
  }
}

/** Removes empty settings, so that they don't override defaults. */
function removeEmpty(settings: Geocoder): Geocoder {
  return Object.fromEntries(Object.entries(settings).filter(([, value]) => value !== '' && value != null))
}

function addDefaults<Source extends ConfiguredSource>(source: Source): Source {
  const { maxSuggestions, zoomScale } = source
  return {
    ...source,
    maxSuggestions: maxSuggestions || defaults.maxSuggestions,
    zoomScale: zoomScale || defaults.zoomScale,
  }
}
