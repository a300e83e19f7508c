import type SettingForm from './SettingForm'

/** The configuration that a settings page returns to the builder. Fails if the page refuses its input. */
export default function getSavedConfig<Config extends Record<string, unknown>>(
  page: SettingForm<Config>,
): Config {
  const config = page.getConfig()
  if (!config) throw new Error('The page rejected its input.')
  return config
}
