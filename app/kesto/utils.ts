import has from 'corvane/has'
import { urlToObject } from 'corvane/urlUtils'
import { sanitizeHTML, stripHTML } from 'toolkit/html'
import shared from './shared/utils'
import {
  bindClickAndDblclickEvents,
  combineRadioCheckBoxWithLabel,
  getAncestorDom,
  getAncestorWindow,
  getImagesSize,
  isScrollToBottom,
  setVerticalCenter,
} from './utils/dom'
import fieldFormatter from './utils/fieldFormatter'
import {
  getBestDisplayAttributes,
  getBestDisplayValue,
  getFieldInfoByFieldName,
  getSymbolTypeByGeometryType,
  getTypeByGeometryType,
} from './utils/fields'
import {
  combineGeometries,
  convertExtentToPolygon,
  getOrluneDefaultGeometryService,
  getServices,
  graphicsExtent,
  restoreToDefaultWebMapExtent,
} from './utils/geometry'
import {
  createWebMap,
  getUniqueValues,
  isFeaturelayerUrlSupportQuery,
  isImageServiceSupportQuery,
} from './utils/layers'
import {
  addI18NLabel,
  addManifest2WidgetJson,
  addManifestProperies,
  processManifestLabel,
  processUrlInAppConfig,
  processUrlInWidgetConfig,
  processWidgetSetting,
  replacePlaceHolder,
  toUrl,
} from './utils/manifest'
import { deleteMapOptions } from './utils/mapOptions'
import {
  getAllItemTypes,
  getItemQueryStringByTypeKeywords,
  getItemQueryStringByTypes,
} from './utils/portalItems'
import { getPositionStyle, mixinAppConfigPosition } from './utils/position'
import { loadStyleLink } from './utils/styles'
import { getSearchRange, mergeTemplateAppConfigToAppConfig } from './utils/template'
import {
  containsNonLatinCharacter,
  getRandomString,
  isNotEmptyString,
  isStringEndWith,
  isValidNumber,
  localizeDate,
  localizeNumber,
  removeSuffixSlashes,
} from './utils/texts'
import { isEqual, reCreateObject } from './utils/values'

/** The framework's general tools, under the one name that widgets know. */
const utils = {
  ...shared,
  getAncestorDom,
  bindClickAndDblclickEvents,
  isScrollToBottom,
  combineRadioCheckBoxWithLabel,
  setVerticalCenter,
  getAncestorWindow,
  getImagesSize,
  getFieldInfoByFieldName,
  getBestDisplayValue,
  getBestDisplayAttributes,
  getTypeByGeometryType,
  getSymbolTypeByGeometryType,
  combineGeometries,
  convertExtentToPolygon,
  getServices,
  getOrluneDefaultGeometryService,
  restoreToDefaultWebMapExtent,
  graphicsExtent,
  getUniqueValues,
  isFeaturelayerUrlSupportQuery,
  isImageServiceSupportQuery,
  createWebMap,
  toUrl,
  processWidgetSetting,
  addManifestProperies,
  processManifestLabel,
  addI18NLabel,
  addManifest2WidgetJson,
  replacePlaceHolder,
  processUrlInAppConfig,
  processUrlInWidgetConfig,
  getAllItemTypes,
  getItemQueryStringByTypes,
  getItemQueryStringByTypeKeywords,
  isStringEndWith,
  isValidNumber,
  isNotEmptyString,
  localizeNumber,
  localizeDate,
  getRandomString,
  removeSuffixSlashes,
  containsNonLatinCharacter,
  sanitizeHTML,
  stripHTML,
  deleteMapOptions,
  getPositionStyle,
  mixinAppConfigPosition,
  loadStyleLink,
  isEqual,
  reCreateObject,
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
