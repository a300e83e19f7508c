import type { DistanceUnit } from './IncidentConfig'

type Weekday = 'SUN' | 'MON' | 'TUE' | 'WED' | 'THU' | 'FRI' | 'SAT'

/** The texts that both widgets have. */
export type IncidentTexts = Record<
  | DistanceUnit
  | Weekday
  | 'incident'
  | 'weather'
  | 'locate_incident'
  | 'clear_incidents'
  | 'drawPoint'
  | 'drawLine'
  | 'drawPolygon'
  | 'reverse_geocoded_address'
  | 'reverse_geocoded_error'
  | 'now'
  | 'wind'
  | 'defaultTabMsg'
  | 'buffer_lbl'
  | 'noBuffer'
  | 'actionLabel'
  | 'noFeaturesFound'
  | 'count'
  | 'downloadCSV'
  | 'get_directions'
  | 'showOnMap'
  | 'missingLayer',
  string
> &
  // Only `IncidentAnalysis` has these texts. In `SituationAwareness`, authors write the names of statistics themselves.
  Partial<Record<'sum' | 'avg' | 'min' | 'max', string>>
