import type SettingForm from './SettingForm'

/** What a settings page gives the builder, which it must not refuse. */
export default function saved<Config extends Record<string, unknown>>(page: SettingForm<Config>): Config {
  const config = page.getConfig()
  if (!config) throw new Error('The page refuses its input.')
  return config
}
