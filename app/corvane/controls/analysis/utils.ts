import addBrowseAnalysisDialog from './shared/addBrowseAnalysisDialog'
import buildReport from './shared/buildReport'
import FolderStore from './shared/FolderStore'
import getLayerFeatureCount from './shared/getLayerFeatureCount'
import initHelpLinks, { helpDialog } from './shared/initHelpLinks'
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
import validateServiceName from './shared/serviceName'
import setupFoldersUI from './shared/setupFoldersUI'
import { _getNumberLabel, getStepNumber } from './shared/stepNumbers'
import { createPointFeatureCollection, createPolygonFeatureCollection } from './shared/templates'
import analysisTexts, { type AnalysisTexts } from './shared/texts'
import { getTravelModes, known, populateTravelModes } from './shared/travelModes'

/** Functions that the forms of all analysis tools share. */
const utils = {
  i18n: undefined as AnalysisTexts | undefined,
  initI18n(): void {
    utils.i18n ??= analysisTexts()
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
    return known.travelModes
  },
  get defaultTravelModeId() {
    return known.defaultTravelModeId
  },
  getTravelModes,
  populateTravelModes,
  addReadyToUseLayerOption,
  addBrowseAnalysisDialog,
  addAnalysisReadyLayer,
  initHelpLinks,
  get _helpDialog() {
    return helpDialog()
  },
}

export default utils
