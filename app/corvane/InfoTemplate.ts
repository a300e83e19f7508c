import type Graphic from './graphic'

export type TemplatePart =
  string | HTMLElement | ((graphic: Graphic) => string | HTMLElement | Promise<string | HTMLElement>)

/** Title and content of a pop-up, with `${FIELD}` for attributes. */
export default class InfoTemplate {
  readonly declaredClass: string = 'corvane.InfoTemplate'

  constructor(
    public title: TemplatePart = '${*}',
    public content: TemplatePart = '${*}',
  ) {}
}
