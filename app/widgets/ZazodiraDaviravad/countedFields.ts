import DashboardTask from 'corvane/tasks/vettra/DashboardTask'
import type { DashboardFieldInfo } from './DashboardConfig'

/** The fields that a review service counts by, with what is stored of them; without that, as they are at first. */
export default async function countedFields(
  url: string,
  stored: DashboardFieldInfo[] = [],
): Promise<DashboardFieldInfo[]> {
  const { fieldNames } = await new DashboardTask(url).getDashboardFieldNames()
  // The phase isn't the service's, even if it has one: the dashboard counts it from the status.
  const counted = fieldNames.filter((name) => !/^(batchjobcheckgroup|lifecyclephase)$/i.test(name))
  return [...counted, 'LIFECYCLEPHASE'].map((name) => {
    const known = stored.find(({ dashboardFieldName }) => dashboardFieldName === name)
    const isFirst = !stored.length && name.toLowerCase() === 'severity'
    return {
      dashboardFieldName: name,
      alias: known?.alias || name,
      isVisible: known?.isVisible ?? true,
      isDefault: known?.isDefault ?? isFirst,
    }
  })
}
