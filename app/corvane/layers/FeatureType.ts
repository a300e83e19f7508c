import Domain, { type DomainJSON } from './Domain'
import FeatureTemplate, { type FeatureTemplateJSON } from './FeatureTemplate'

export interface FeatureTypeJSON {
  id: string | number
  name?: string
  domains?: Record<string, DomainJSON | null>
  templates?: FeatureTemplateJSON[]
}

/** Features that share a value of the layer's type field, with domains and templates of their own. */
export default class FeatureType {
  readonly declaredClass = 'corvane.layers.FeatureType'
  id: string | number
  name: string
  /** By field name. */
  domains: Record<string, Domain> = {}
  templates: FeatureTemplate[]

  constructor({ id, name, domains, templates }: FeatureTypeJSON) {
    this.id = id
    this.name = name ?? String(id)
    for (const [field, domain] of Object.entries(domains ?? {}))
      if (domain) this.domains[field] = new Domain(domain)
    this.templates = (templates ?? []).map((template) => new FeatureTemplate(template))
  }

  toJson(): FeatureTypeJSON {
    const { id, name, domains, templates } = this
    return {
      id,
      name,
      domains: Object.fromEntries(Object.entries(domains).map(([field, domain]) => [field, domain.toJson()])),
      templates: templates.map((template) => template.toJson()),
    }
  }
}
