import DashboardTask from 'corvane/tasks/vettra/DashboardTask'
import type { DashboardFieldInfo } from './DashboardConfig'

/** The fields that a review service counts by, with their stored settings, or defaults if nothing is stored. */
export default async function loadCountedFields(
  url: string,
  stored: DashboardFieldInfo[] = [],
): Promise<DashboardFieldInfo[]> {
  const { fieldNames } = await new DashboardTask(url).getDashboardFieldNames()
  // Leave out the service's own phase field, because the dashboard calculates the phase from the status.
  const counted = fieldNames.filter((name) => !/^(batchjobcheckgroup|lifecyclephase)$/i.test(name))
  return [...counted, 'LIFECYCLEPHASE'].map((name) => {
    const storedField = stored.find(({ dashboardFieldName }) => dashboardFieldName === name)
    const isFirst = !stored.length && name.toLowerCase() === 'severity'
    return {
      dashboardFieldName: name,
      alias: storedField?.alias || name,
      isVisible: storedField?.isVisible ?? true,
      isDefault: storedField?.isDefault ?? isFirst,
    }
  })
}
