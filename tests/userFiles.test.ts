import { createHash } from 'node:crypto'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { build, type Rolldown } from 'vite'
import { expect, inject, onTestFinished, test, vi } from 'vitest'
import missingModules from '../build/missingModules'
import moduleGroups, { findStartFolders } from '../build/moduleGroups'
import userFiles from '../build/userFiles'

function makeFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'user-files-test-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

test.each([
  ['a minimal one', '{ "map": {} }', []],
  ['one with a byte order mark', '\uFEFF{ "map": {} }', []],
  [
    'one with a widget that only the built application has',
    '{ "theme": { "name": "Plain" }, "widgetOnScreen": { "widgets": [{}, { "uri": "widgets/Mine/Widget" }] } }',
    ['themes/Plain/'],
  ],
])('the build accepts every valid configuration, and reports errors in others: %s', (_, text, folders) => {
  const app = `${makeFolder()}/`
  writeFileSync(`${app}config.json`, text)
  expect(findStartFolders(app)).toEqual(folders)
  writeFileSync(`${app}config.json`, `\n${text}}`)
  expect(() => findStartFolders(app)).toThrow(`${app}config.json isn't valid JSON. Check line 2.`)
})

test('the build reports what an outdated theme imports, and keeps it apart from everything else', async () => {
  const app = `${makeFolder()}/`
  const files = {
    'config.json': '{ "theme": { "name": "Own" } }',
    'index.ts': `import('./kesto/OnScreenWidgetPanel')
      for (const name of ['Own', 'Plain']) import(\`./themes/\${name}/widgets/Header/Widget.ts\`)
      import('./themes/Own/main')`,
    'kesto/OnScreenWidgetPanel.ts': 'export const current = 1',
    'themes/Plain/widgets/Header/Widget.ts': 'export default 1',
    'themes/Own/widgets/Header/Widget.ts': "import '../../main'",
    'themes/Own/main.ts': `import gone, { part } from 'kesto/gone'
      import text from '../Plain/gone.html?raw'
      import { renamed, current } from 'kesto/OnScreenWidgetPanel'
      console.log(gone, part, text, renamed, current, import('kesto/old.name'))`,
  }
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(`${app}${name}`), { recursive: true })
    writeFileSync(`${app}${name}`, text)
  }
  const warningSpy = vi.spyOn(console, 'warn')
  const { output } = (await build({
    configFile: false,
    root: app,
    logLevel: 'silent',
    resolve: { alias: { kesto: `${app}kesto` } },
    plugins: [missingModules(app), moduleGroups(app)],
    build: { write: false, rolldownOptions: { input: `${app}index.ts` } },
  })) as Rolldown.RolldownOutput
  expect(warningSpy.mock.calls.flat()).toEqual(
    ['kesto/gone', '../Plain/gone.html?raw', 'kesto/old.name', 'renamed from kesto/OnScreenWidgetPanel'].map(
      (name) => `app/themes/Own/main.ts may not work: it imports ${name}, which this version doesn't have.`,
    ),
  )
  const chunks = output.map((chunk) => ('moduleIds' in chunk ? chunk.moduleIds.join() : ''))
  expect(chunks.filter((ids) => /themes.Own/.test(ids) && /themes.Plain|kesto.OnScreen/.test(ids))).toEqual(
    [],
  )
})

test('the built application includes the licenses of its libraries, and so does the standalone page', () => {
  const read = (name: string) => readFileSync(join(inject('application'), name), 'utf8')
  const text = read('licences.txt')
  for (const name of ['dompurify', 'echarts', 'jsts', 'ol', 'proj4'])
    expect(text).toContain(`\n## ${name} - `)
  const textless = [...text.matchAll(/^## (\S+) - \d.*\n+(?=## \S+ - \d)/gm)].map(([, name]) => name)
  expect(textless.filter((name) => !text.includes(`\n## More on ${name}\n`))).toEqual([])
  const page = read('kovrin_2017_03_18-22_16_19_735197/index.html')
  expect(page.split('\n')[1]).toContain('licenses of the libraries in this page are at its end')
  expect(page.slice(page.lastIndexOf('</html>'))).toContain('OpenLayers Contributors')
})

test('files that users have added to the built application survive every build, and the page is that of the last build', async () => {
  const root = makeFolder()
  const dist = join(root, 'dist')
  const read = (name: string) => readFileSync(join(dist, name), 'utf8')
  const write = (name: string, text: string) => writeFileSync(join(dist, name), text)
  const buildAll = async (
    code: string,
    assets: Record<string, string>,
    outDir = 'dist',
    writeBundle = () => {},
  ) => {
    writeFileSync(join(root, 'index.html'), '<head></head><script type="module" src="./main.js"></script>')
    writeFileSync(join(root, 'main.js'), code)
    const emit = {
      name: 'emit',
      writeBundle,
      generateBundle(this: { emitFile(file: object): void }) {
        for (const [fileName, source] of Object.entries(assets))
          this.emitFile({ type: 'asset', fileName, source })
      },
    }
    await build({
      configFile: false,
      root,
      logLevel: 'silent',
      plugins: [emit, userFiles()],
      build: { outDir },
    })
  }

  await buildAll('console.log(1)', { 'config.json': 'ours', 'texts.json': 'first', 'gone.json': 'old' })
  // Simulate what an earlier version has left.
  const cache = join(root, 'node_modules/.cache')
  mkdirSync(cache, { recursive: true })
  const files = JSON.parse(read('.built-files.json'))
  writeFileSync(join(cache, 'built-files.json'), JSON.stringify({ folder: dist, files }))
  rmSync(join(dist, '.built-files.json'))
  mkdirSync(join(dist, 'widgets/Mine'), { recursive: true })
  write('widgets/Mine/Widget.js', 'mine')
  write('config.json', 'mine')
  write('index.html', `${read('index.html')}<!-- mine -->`)
  write('new.json', 'mine')
  write('licences.txt', 'mine')
  write('assets/mine.svg', 'mine')
  await buildAll('console.log(0)', {}, join(root, 'passing'))
  const next = {
    'config.json': 'ours, better',
    'texts.json': 'second',
    'new.json': 'ours',
    'licences.txt': 'ours',
  }
  const interrupt = () => {
    throw new Error('Interrupted')
  }
  await expect(buildAll('console.log(2)', next, 'dist', interrupt)).rejects.toThrow('Interrupted')
  const logSpy = vi.spyOn(console, 'log')
  for (const code of ['console.log(3)', 'console.log(4)'])
    await buildAll(code, { ...next, 'texts.json': 'third' })
  const countWarnings = () =>
    logSpy.mock.calls.filter(([text]) => /you changed them: config\.json\. To/.test(text)).length
  expect(countWarnings()).toBe(2)
  write('config.json', 'mine and ours')
  // Simulate files that were written at the same moment.
  const now = new Date()
  for (const name of ['.built-files.json', 'config.json']) utimesSync(join(dist, name), now, now)
  await buildAll('console.log(4)', { ...next, 'texts.json': 'third' })
  expect(countWarnings()).toBe(2)
  write('config.json', 'mine')

  const userFilePaths = ['widgets/Mine/Widget.js', 'config.json', 'new.json', 'assets/mine.svg']
  expect(userFilePaths.map(read)).toEqual(userFilePaths.map(() => 'mine'))
  expect(['texts.json', 'licences.txt'].map(read)).toEqual(['third', 'ours'])
  expect(existsSync(join(dist, 'gone.json'))).toBe(false)
  // Pages that were opened before the build still need its old scripts.
  const scripts = () => readdirSync(join(dist, 'assets')).filter((name) => name !== 'mine.svg')
  const codes = () =>
    scripts()
      .map((name) => read(`assets/${name}`).match(/log\((\d)/)![1])
      .sort()
  expect(codes()).toEqual(['3', '4'])
  await buildAll('console.log(4)', { ...next, 'texts.json': 'third' })
  expect(codes()).toEqual(['3', '4'])
  const script = scripts().find((name) => read('index.html').includes(name))
  expect(read(`assets/${script}`)).toContain('4')
  expect(read('index.html.before')).toContain('mine')

  // If someone goes back to the earlier version, it still finds a list of the files that users haven't changed.
  const oldList = JSON.parse(readFileSync(join(cache, 'built-files.json'), 'utf8'))
  expect(oldList.folder).toBe(dist)
  const digestOf = (name: string) => createHash('sha256').update(read(name)).digest('base64')
  const builtFiles = ['index.html', 'texts.json', `assets/${script}`, '.built-files.json']
  expect(builtFiles.map((name) => oldList.files[name])).toEqual(builtFiles.map(digestOf))
  expect(Object.keys(oldList.files)).not.toContain('config.json')
})
