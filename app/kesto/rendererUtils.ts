import type ClassBreaksRenderer from 'corvane/renderers/ClassBreaksRenderer'
import { fromJson } from 'corvane/renderers/jsonUtils'
import type Renderer from 'corvane/renderers/Renderer'
import type SimpleRenderer from 'corvane/renderers/SimpleRenderer'
import type UniqueValueRenderer from 'corvane/renderers/UniqueValueRenderer'
import { copy, isOf } from './utils/copying'

const rendererUtils = {
  cloneRenderer: <T extends Renderer>(renderer: T | null | undefined): T | null => copy(renderer, fromJson),

  isSimpleRenderer: isOf<SimpleRenderer>('corvane.renderer.SimpleRenderer'),
  isUniqueValueRenderer: isOf<UniqueValueRenderer>('corvane.renderer.UniqueValueRenderer'),
  isClassBreaksRenderer: isOf<ClassBreaksRenderer>('corvane.renderer.ClassBreaksRenderer'),
  isDotDensityRenderer: isOf<Renderer>('corvane.renderer.DotDensityRenderer'),
  isScaleDependentRenderer: isOf<Renderer>('corvane.renderer.ScaleDependentRenderer'),
  isTemporalRenderer: isOf<Renderer>('corvane.renderer.TemporalRenderer'),
}

export default rendererUtils
