import { numberFormat } from 'toolkit/formats'
import formFor from 'toolkit/formFor'

/** What stands for all that has no place of its own. */
export default function othersText(count: number): string {
  return formFor(count, kestoNls.chart.others).replace('${count}', numberFormat({}).format(count))
}
