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

/** The framework's utilities under one name, for widgets. */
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

  /** Detects what a device can do. Always returns false for a browser's name. */
  has,

  /** Every supported browser can read files. */
  file: {
    supportHTML5: () => true,
    supportFileAPI: () => true,
    isEnabledFlash: () => false,
    loadFileAPI: () => Promise.resolve(),
  },

  /** Modules are found by their IDs, without any configuration. */
  getRequireConfig: () => ({}),
}

export default utils
