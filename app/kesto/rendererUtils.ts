import type ClassBreaksRenderer from 'corvane/renderers/ClassBreaksRenderer'
import { fromJson } from 'corvane/renderers/jsonUtils'
import type Renderer from 'corvane/renderers/Renderer'
import type SimpleRenderer from 'corvane/renderers/SimpleRenderer'
import type UniqueValueRenderer from 'corvane/renderers/UniqueValueRenderer'

type Maybe = { declaredClass?: string } | null | undefined

const rendererUtils = {
  cloneRenderer<T extends Renderer>(renderer: T | null | undefined): T | null {
    if (!renderer) return null
    try {
      return fromJson(renderer.toJson()) as Renderer as T | null
    } catch (error) {
      console.error('A renderer could not be copied.', error)
      return null
    }
  },

  isSimpleRenderer: isOf<SimpleRenderer>('SimpleRenderer'),
  isUniqueValueRenderer: isOf<UniqueValueRenderer>('UniqueValueRenderer'),
  isClassBreaksRenderer: isOf<ClassBreaksRenderer>('ClassBreaksRenderer'),
  isDotDensityRenderer: isOf<Renderer>('DotDensityRenderer'),
  isScaleDependentRenderer: isOf<Renderer>('ScaleDependentRenderer'),
  isTemporalRenderer: isOf<Renderer>('TemporalRenderer'),
}

export default rendererUtils

function isOf<T extends Renderer>(name: string) {
  return (renderer: Maybe): renderer is T => renderer?.declaredClass === `corvane.renderer.${name}`
}
