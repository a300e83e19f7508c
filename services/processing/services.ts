import analysis from '../analysis/service'
import { utilitiesService } from '../routes/addresses'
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

/** All that can be worked out; a new task is a file in `tasks/` and a line here. */
const services: TaskService[] = [
  {
    name: printingService,
    description: 'Draws maps for paper: as PDF with sharp lines and real letters, or as pictures.',
    tasks: {
      [exportTask]: exportWebMap,
      'Get Layout Templates Info Task': getLayoutTemplates,
      'Get Layout Templates Info': getLayoutTemplates,
    },
  },
  {
    name: 'Planning/Printing',
    description: 'The same for large sheets, which are printed as jobs.',
    byJobs: true,
    tasks: { 'Export Web Map': exportWebMap, 'Get Layout Templates Info': getLayoutTemplates },
  },
  {
    name: 'Planning/Nearby',
    description: 'Tells what lies around places of the sample town.',
    byJobs: true,
    hasMap: true,
    tasks: { FindBuildings: findNearbyBuildings },
  },
  {
    name: 'Planning/Analysis',
    description: 'Answers questions about places of the sample town at once.',
    tasks: { SummarizeNearby: summarizeNearby, FindNearest: findNearest, DrawProfile: drawProfile },
  },
  {
    name: 'Planning/Reports',
    description: 'Works through larger tables and areas of the sample town, as jobs.',
    byJobs: true,
    tasks: {
      JoinTable: joinTable,
      SummarizeNearby: summarizeNearby,
      CheckSpacing: checkSpacing,
      RateNoise: rateNoise,
    },
  },
  {
    name: 'Planning/Density',
    description: 'Makes rasters of points; what comes out is a map of its own.',
    byJobs: true,
    hasMap: true,
    tasks: { MapDensity: mapDensity },
  },
  {
    name: 'Planning/Monuments',
    description: 'The office for monuments has an older server, which takes no files.',
    version: 10,
    tasks: { FindMonuments: findMonuments },
  },
  {
    name: 'Settlement/Selection',
    description: 'Selects among the cities of the world.',
    tasks: { SelectCities: selectCities },
  },
  {
    name: utilitiesService,
    description: 'Tells how one can travel on the streets of the sample town.',
    tasks: { GetTravelModes: getTravelModes },
  },
  analysis,
]
export default services
