import addBrowseAnalysisDialog from './shared/addBrowseAnalysisDialog'
import buildReport from './shared/buildReport'
import FolderStore from './shared/FolderStore'
import getLayerFeatureCount from './shared/getLayerFeatureCount'
import initHelpLinks, { getHelpDialog } from './shared/initHelpLinks'
import isValidAnalysisLayer from './shared/isValidAnalysisLayer'
import {
  constructAnalysisFeatColl,
  constructAnalysisInputLyrObj,
  formatDate,
  isHostedService,
} from './shared/layerInput'
import { getMaxInputByMode, updateModeConstraints } from './shared/limits'
import populateAnalysisLayers from './shared/populateAnalysisLayers'
import { addAnalysisReadyLayer, addReadyToUseLayerOption } from './shared/readyToUseLayers'
import setupFoldersUI from './shared/setupFoldersUI'
import { _getNumberLabel, getStepNumber } from './shared/stepNumbers'
import { createPointFeatureCollection, createPolygonFeatureCollection } from './shared/templates'
import getAnalysisTexts, { type AnalysisTexts } from './shared/texts'
import { getTravelModes, populateTravelModes, travelModeCache } from './shared/travelModes'
import validateServiceName from './shared/validateServiceName'

/** Functions that the forms of all analysis tools share. */
const utils = {
  i18n: undefined as AnalysisTexts | undefined,
  initI18n(): void {
    utils.i18n ??= getAnalysisTexts()
  },
  formatDate,
  isHostedService,
  constructAnalysisInputLyrObj,
  constructAnalysisFeatColl,
  createPolygonFeatureCollection,
  createPointFeatureCollection,
  buildReport,
  getLayerFeatureCount,
  createFolderStore: (folders: { id: string; title: string }[], rootLabel: string) =>
    new FolderStore(folders, rootLabel),
  setupFoldersUI,
  validateServiceName,
  getStepNumber,
  _getNumberLabel,
  populateAnalysisLayers,
  isValidAnalysisLayer,
  getMaxInputByMode,
  updateModeConstraints,
  get travelModes() {
    return travelModeCache.travelModes
  },
  get defaultTravelModeId() {
    return travelModeCache.defaultTravelModeId
  },
  getTravelModes,
  populateTravelModes,
  addReadyToUseLayerOption,
  addBrowseAnalysisDialog,
  addAnalysisReadyLayer,
  initHelpLinks,
  get _helpDialog() {
    return getHelpDialog()
  },
}

export default utils
