import ServiceFault from '../ServiceFault'
import paintRaster from './paintRaster'
import readLayers from './readLayers'
import readRaster from './readRaster'

/** A fault loses its class on the way to another thread. */
export type Told<Result> = { result: Result } | { fault: Pick<ServiceFault, 'code' | 'message' | 'details'> }

const answers = { readLayers, readRaster, paintRaster }
export type Answers = typeof answers

const told =
  (answer: (...parameters: never[]) => unknown) =>
  async (...parameters: never[]): Promise<Told<unknown>> => {
    try {
      return { result: await answer(...parameters) }
    } catch (error) {
      if (!(error instanceof ServiceFault)) throw error
      const { code, message, details } = error
      return { fault: { code, message, details } }
    }
  }
export default Object.fromEntries(Object.entries(answers).map(([name, answer]) => [name, told(answer)]))
