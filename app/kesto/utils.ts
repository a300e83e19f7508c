import has from 'corvane/has'
import { urlToObject } from 'corvane/urlUtils'
import { sanitizeHTML, stripHTML } from 'toolkit/html'
import shared from './shared/utils'
import * as dom from './utils/dom'
import fieldFormatter from './utils/fieldFormatter'
import * as fields from './utils/fields'
import * as geometry from './utils/geometry'
import * as layers from './utils/layers'
import * as manifest from './utils/manifest'
import { deleteMapOptions } from './utils/mapOptions'
import * as portalItems from './utils/portalItems'
import { getPositionStyle, mixinAppConfigPosition } from './utils/position'
import { loadStyleLink } from './utils/styles'
import { getSearchRange, mergeTemplateAppConfigToAppConfig } from './utils/template'
import * as texts from './utils/texts'
import * as values from './utils/values'

/** The framework's general tools, under the one name that widgets know. */
const utils = {
  ...shared,
  ...dom,
  ...fields,
  ...geometry,
  ...layers,
  ...manifest,
  ...portalItems,
  ...texts,
  ...values,
  sanitizeHTML,
  stripHTML,
  deleteMapOptions,
  getPositionStyle,
  mixinAppConfigPosition,
  loadStyleLink,
  urlToObject,
  fieldFormatter,
  template: { mergeTemplateAppConfigToAppConfig, getSearchRange },

  /** Devices are told apart by what they can do; to a browser's name the answer is always no. */
  has,

  /** Every browser that runs the application reads files by itself. */
  file: {
    supportHTML5: () => true,
    supportFileAPI: () => true,
    isEnabledFlash: () => false,
    loadFileAPI: () => Promise.resolve(),
  },

  /** Modules are found by their ids alone. */
  getRequireConfig: () => ({}),
}

export default utils
