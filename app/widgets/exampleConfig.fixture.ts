import { inject } from 'vitest'

interface Application {
  widgetPool: { widgets: { id: string; config?: object }[] }
}

/** A widget's settings in an example application, with the URLs of the test's services. */
export default function exampleConfig<Config>({ widgetPool }: Application, id: string): Config {
  const { config } = widgetPool.widgets.find((widget) => widget.id === id)!
  return JSON.parse(
    JSON.stringify(config).replaceAll(/"(\/demo)?\/server\//g, `"${inject('services')}$1/server/`),
  ) as Config
}
