import type ClassBreaksRenderer from 'corvane/renderers/ClassBreaksRenderer'
import type DotDensityRenderer from 'corvane/renderers/DotDensityRenderer'
import { fromJson } from 'corvane/renderers/jsonUtils'
import type Renderer from 'corvane/renderers/Renderer'
import type ScaleDependentRenderer from 'corvane/renderers/ScaleDependentRenderer'
import type SimpleRenderer from 'corvane/renderers/SimpleRenderer'
import type TemporalRenderer from 'corvane/renderers/TemporalRenderer'
import type UniqueValueRenderer from 'corvane/renderers/UniqueValueRenderer'
import { copy, isOf } from './utils/copying'

const rendererUtils = {
  cloneRenderer: <T extends Renderer>(renderer: T | null | undefined): T | null => copy(renderer, fromJson),

  isSimpleRenderer: isOf<SimpleRenderer>('corvane.renderer.SimpleRenderer'),
  isUniqueValueRenderer: isOf<UniqueValueRenderer>('corvane.renderer.UniqueValueRenderer'),
  isClassBreaksRenderer: isOf<ClassBreaksRenderer>('corvane.renderer.ClassBreaksRenderer'),
  isDotDensityRenderer: isOf<DotDensityRenderer>('corvane.renderer.DotDensityRenderer'),
  isScaleDependentRenderer: isOf<ScaleDependentRenderer>('corvane.renderer.ScaleDependentRenderer'),
  isTemporalRenderer: isOf<TemporalRenderer>('corvane.renderer.TemporalRenderer'),
}

export default rendererUtils
