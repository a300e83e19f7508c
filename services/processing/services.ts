import analysis from '../analysis/service'
import { utilitiesService } from '../routes/urls'
import type { TaskService } from './Task'
import checkSpacing from './tasks/checkSpacing'
import drawProfile from './tasks/drawProfile'
import exportWebMap from './tasks/exportWebMap'
import findMonuments from './tasks/findMonuments'
import findNearbyBuildings from './tasks/findNearbyBuildings'
import findNearest from './tasks/findNearest'
import getLayoutTemplates from './tasks/getLayoutTemplates'
import getTravelModes from './tasks/getTravelModes'
import joinTable from './tasks/joinTable'
import mapDensity from './tasks/mapDensity'
import rateNoise from './tasks/rateNoise'
import selectCities from './tasks/selectCities'
import summarizeNearby from './tasks/summarizeNearby'

export const printingService = 'Utilities/PrintingTools'
export const exportTask = 'Export Web Map Task'

/** All geoprocessing services. To add a task, add a file in `tasks/` and a line here. */
const services: TaskService[] = [
  {
    name: printingService,
    description: 'Prints maps as PDF files with sharp lines and text, or as images.',
    tasks: {
      [exportTask]: exportWebMap,
      'Get Layout Templates Info Task': getLayoutTemplates,
      'Get Layout Templates Info': getLayoutTemplates,
    },
  },
  {
    name: 'Planning/Printing',
    description: 'Prints large maps as jobs.',
    runsAsJobs: true,
    tasks: { 'Export Web Map': exportWebMap, 'Get Layout Templates Info': getLayoutTemplates },
  },
  {
    name: 'Planning/Nearby',
    description: 'Finds what is near locations in the sample town.',
    runsAsJobs: true,
    hasMap: true,
    tasks: { FindBuildings: findNearbyBuildings },
  },
  {
    name: 'Planning/Analysis',
    description: 'Quick analyses of locations in the sample town.',
    tasks: { SummarizeNearby: summarizeNearby, FindNearest: findNearest, DrawProfile: drawProfile },
  },
  {
    name: 'Planning/Reports',
    description: 'Longer analyses of tables and areas of the sample town, run as jobs.',
    runsAsJobs: true,
    tasks: {
      JoinTable: joinTable,
      SummarizeNearby: summarizeNearby,
      CheckSpacing: checkSpacing,
      RateNoise: rateNoise,
    },
  },
  {
    name: 'Planning/Density',
    description: 'Creates density rasters from points and publishes the results as maps.',
    runsAsJobs: true,
    hasMap: true,
    tasks: { MapDensity: mapDensity },
  },
  {
    name: 'Planning/Monuments',
    description: 'Finds monuments, on an older server that doesn’t accept files.',
    version: 10,
    tasks: { FindMonuments: findMonuments },
  },
  {
    name: 'Settlement/Selection',
    description: 'Selects cities of the world.',
    tasks: { SelectCities: selectCities },
  },
  {
    name: utilitiesService,
    description: 'Lists the travel modes available on the streets of the sample town.',
    tasks: { GetTravelModes: getTravelModes },
  },
  analysis,
]
export default services
