import { utilitiesService } from '../routes/addresses'
import type { TaskService } from './Task'
import exportWebMap from './tasks/exportWebMap'
import findNearbyBuildings from './tasks/findNearbyBuildings'
import getLayoutTemplates from './tasks/getLayoutTemplates'
import getTravelModes from './tasks/getTravelModes'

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
    tasks: { FindBuildings: findNearbyBuildings },
  },
  {
    name: utilitiesService,
    description: 'Tells how one can travel on the streets of the sample town.',
    tasks: { GetTravelModes: getTravelModes },
  },
]
export default services
