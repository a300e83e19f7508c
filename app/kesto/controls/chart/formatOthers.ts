import { numberFormat } from 'toolkit/formats'
import formFor from 'toolkit/formFor'

/** The text for all categories that aren't shown separately. */
export default function formatOthers(count: number): string {
  return formFor(count, kestoNls.chart.others).replace('${count}', numberFormat({}).format(count))
}
