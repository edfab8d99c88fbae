import { expect, test, vi } from 'vitest'
import { codeGuardarRecente, projectName } from './recent-folders'

vi.mock('../kernel/markup', () => ({ redraw() {} }))

const device = new Map<string, string>()
vi.stubGlobal('localStorage', {
  getItem: (key: string) => device.get(key) ?? null,
  setItem: (key: string, value: string) => device.set(key, value),
})

test('projects of the same name are told apart by where they lie', () => {
  const named = {
    '/home/ana/loja': 'loja',
    '/home/ana/um/site': 'site · um',
    '/home/ana/dois/site': 'site · dois',
    'C:\\a\\web\\app': 'app · a/web',
    'C:\\b\\web\\app': 'app · b/web',
  }
  for (const folder of Object.keys(named)) codeGuardarRecente(folder)
  for (const [folder, name] of Object.entries(named)) expect(projectName(folder)).toBe(name)
})
