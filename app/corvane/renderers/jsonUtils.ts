/*
 * Turns the services' JSON into renderer objects by looking up its type in a table of creators.
 * Creators of renderers that wrap others read the inner ones through `readRenderer`, which goes
 * back to `fromJson`, so a wrapped renderer can itself wrap others.
 */
import ClassBreaksRenderer from './ClassBreaksRenderer'
import DotDensityRenderer from './DotDensityRenderer'
import HeatmapRenderer from './HeatmapRenderer'
import type Renderer from './Renderer'
import type { RendererJSON } from './Renderer'
import ScaleDependentRenderer, { type RendererRange } from './ScaleDependentRenderer'
import SimpleRenderer from './SimpleRenderer'
import TemporalRenderer from './TemporalRenderer'
import UniqueValueRenderer from './UniqueValueRenderer'
import VectorFieldRenderer from './VectorFieldRenderer'

const creators = {
  simple: (json: RendererJSON) => new SimpleRenderer(json),
  uniqueValue: (json: RendererJSON) => new UniqueValueRenderer(json),
  classBreaks: (json: RendererJSON) => new ClassBreaksRenderer(json),
  heatmap: (json: RendererJSON) => new HeatmapRenderer(json),
  dotDensity: (json: RendererJSON) => new DotDensityRenderer(json),
  vectorField: (json: RendererJSON) => new VectorFieldRenderer(json),
  // A missing or unknown inner renderer is passed on as null and doesn't stop the outer one from
  // being created.
  temporal: (json: RendererJSON) =>
    new TemporalRenderer(
      readRenderer(json.observationRenderer),
      readRenderer(json.latestObservationRenderer),
      json,
    ),
  scaleDependent: ({ rendererInfos }: RendererJSON) =>
    new ScaleDependentRenderer(
      ((rendererInfos ?? []) as RendererRange[]).map((info) => ({
        ...info,
        renderer: readRenderer(info.renderer),
      })),
    ),
}

export type AnyRenderer = ReturnType<(typeof creators)[keyof typeof creators]>

/** Creates a renderer from the services' JSON; null if the type is unknown. */
export function fromJson(json: RendererJSON | null | undefined): AnyRenderer | null {
  // `hasOwn` keeps a type such as 'toString', which objects inherit, from being taken for a
  // creator.
  return json && Object.hasOwn(creators, json.type)
    ? creators[json.type as keyof typeof creators](json)
    : null
}

/**
 * The return type isn't `AnyRenderer`, which is derived from `creators`. The creators can
 * therefore call this function without their types referring to themselves.
 */
function readRenderer(json: unknown): Renderer | null {
  return fromJson(json as RendererJSON | null)
}

export default { fromJson }
