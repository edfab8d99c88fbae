import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import type { EngineHost } from '../common/coding'
import type { VelmoraCode, VelmoraDesktop } from '../common/desktop'
import { version } from '../package.json'
import { newAccount } from './account'
import { newCommands } from './code/commands'
import { newEngines } from './code/engines'
import { newGit } from './code/git'
import { newPreview } from './code/preview'
import { newDeviceToken } from './code/token'
import { openDoor } from './door'
import { newHarness } from './engine/harness'
import { lerLogErros, newOpencode } from './engine/opencode'
import { openFolders } from './folders'
import { homeOf, partHomes } from './home'
import { newToolServers } from './mcp'
import { guardPrograms, stopPrograms } from './process'
import { checkRelease } from './releases'
import { findService, namedService } from './service'
import { startWindow } from './window'
import { newWorkspace } from './workspace'

const { env, platform } = process

/** The program's folder in the place where the system keeps the data of applications. */
const data = join(
  platform === 'win32'
    ? (env.APPDATA ?? homedir())
    : platform === 'darwin'
      ? join(homedir(), 'Library/Application Support')
      : env.XDG_CONFIG_HOME || join(homedir(), '.config'),
  'velmora',
)
const built = join(import.meta.dirname, '..')

const start = async () => {
  const named = namedService()
  const service = named ?? 'this machine’s service'
  const door = await openDoor(data, service)
  if ('running' in door) {
    if (!door.running || door.running === service) return console.log('Velmora runs already, and has come forward.')
    throw new Error(`Its window is open with ${door.running}. Close that one first, then start it with ${service}.`)
  }
  guardPrograms(join(import.meta.dirname, 'guard.js'))
  await partHomes(data, named, env.VELMORA_DATA || 'data')
  const home = homeOf(data, named)
  const window = startWindow(door, join(home, 'browser'))
  const ending = new AbortController()
  const stop = async () => {
    ending.abort()
    await Promise.all([window.quit(), stopPrograms()])
    process.exit()
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, stop)
  void window.ended.then(stop)

  const { address, settings, cameBack } = await findService(named, {
    home,
    program: join(built, 'service/main.js'),
    ending: ending.signal,
  })
  const { account, set: setAccount } = newAccount()
  const deviceToken = newDeviceToken(join(home, 'device-token.bin'), window.keychain, account)

  const folders = openFolders(join(home, 'folders.json'))
  const host: EngineHost = {
    backendUrl: address,
    deviceToken: deviceToken.get,
    isPicked: folder => !!folders.find(folder),
  }

  const pickFolder = async () => {
    const picked = await window.pickFolder()
    if (!picked) return null
    // The dialogs of some systems add a "/" to the path.
    const folder = resolve(picked)
    folders.add(folder)
    return folder
  }

  const velmoraDesktop: VelmoraDesktop = {
    isDesktop: true,
    platform: platform as VelmoraDesktop['platform'],
    version,
    checkUpdate: () => checkRelease(env.VELMORA_RELEASES, version),
    onDownload: window.onDownload,
    serviceCameBack: cameBack,
    setAccount: async id => setAccount(id),
  }
  const { velmoraMcp, forEngines } = newToolServers(window, account, home)
  const velmoraCode: VelmoraCode = {
    ...newEngines({ engines: { harness: newHarness(forEngines), opencode: newOpencode(forEngines) }, account, host }),
    logErros: lerLogErros,
    ...deviceToken.calls,
    pickFolder,
    ...newPreview(folders, account),
    ...newCommands(folders, account),
    ...newGit(folders),
  }
  const workspace = newWorkspace({ ask: window.ask, pickFolder }, folders)
  // The page finds these on its `window`. Functions that are added to one of them are there, too.
  const bridges = { velmoraDesktop, velmoraCode, velmoraMcp, workspace }
  await window.open({ folder: join(built, 'page'), settings: { ...settings, service: address } }, bridges)
}

start().catch(async (error: Error) => {
  console.error(`Velmora can't start. ${error.message}`)
  await stopPrograms()
  process.exit(1)
})
