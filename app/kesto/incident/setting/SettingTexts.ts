import type { Texts } from 'toolkit/i18n'
import type { DistanceUnit } from '../IncidentConfig'

/** The texts that both settings pages have. */
type SettingTexts = Texts &
  Record<
    | DistanceUnit
    | ('general_setting_Label' | 'weather_Label' | 'tabs_section_Label')
    | ('units_text_lbl' | 'maximum_distance_lbl' | 'invalidDistance' | 'routing_checkBox')
    | ('buffer_text_lbl' | 'buffer_lbl' | 'buffer_min_lbl' | 'buffer_max_lbl' | 'invalidRange')
    | ('weather_checkBox' | 'selectLayers' | 'currentlySelectedLayer' | 'missingLayerInWebMap')
    | ('addTab' | 'layerName' | 'layerType' | 'layerLabel' | 'actions' | 'selectFields')
    | ('closest' | 'proximity' | 'summary' | 'sum' | 'avg' | 'min' | 'max' | 'count' | 'area' | 'length')
    | ('addField' | 'field' | 'statistic' | 'max_records' | 'missingLayer' | 'ok' | 'cancel')
    | ('count_checkBox' | 'area_checkBox' | 'length_checkBox'),
    string
  > &
  Partial<Record<'count_label' | 'area_label' | 'length_label' | 'invalid_string_width', string>>

export type { SettingTexts as default }
