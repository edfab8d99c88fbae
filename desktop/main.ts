import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import type { EngineHost } from '../common/coding'
import type { VelmoraCode, VelmoraDesktop } from '../common/desktop'
import { version } from '../package.json'
import { newAccount } from './account'
import { newCommands } from './code/commands'
import { newDeviceToken } from './code/device-token'
import { newEngines } from './code/engines'
import { newGit } from './code/git'
import { newPreview } from './code/preview'
import { newHarness } from './engine/harness'
import { lerLogErros, newOpencode } from './engine/opencode'
import { openPickedFolders } from './folders'
import { acquireInstanceLock } from './instance-lock'
import { newToolServers } from './mcp'
import { startWatchdog, stopPrograms } from './process'
import { checkRelease } from './releases'
import { configuredService, findService } from './service'
import { serviceDataFolder, splitSharedData } from './service-data'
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
const buildFolder = join(import.meta.dirname, '..')

const start = async () => {
  const configured = configuredService()
  const serviceName = configured ?? 'this machine’s service'
  const lock = await acquireInstanceLock(data, serviceName)
  if ('running' in lock) {
    if (!lock.running || lock.running === serviceName) return console.log('Velmora runs already, and has come forward.')
    throw new Error(`Its window is open with ${lock.running}. Close that one first, then start it with ${serviceName}.`)
  }
  startWatchdog(join(import.meta.dirname, 'guard.js'))
  await splitSharedData(data, configured, env.VELMORA_DATA || 'data')
  const serviceFolder = serviceDataFolder(data, configured)
  const window = startWindow(lock, join(serviceFolder, 'browser'))
  const ending = new AbortController()
  const stop = async () => {
    ending.abort()
    await Promise.all([window.quit(), stopPrograms()])
    process.exit()
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, stop)
  void window.ended.then(stop)

  const { address, settings, cameBack } = await findService(configured, {
    serviceFolder,
    program: join(buildFolder, 'service/main.js'),
    ending: ending.signal,
  })
  const { account, set: setAccount } = newAccount()
  const deviceToken = newDeviceToken(join(serviceFolder, 'device-token.bin'), window.keychain, account)

  const folders = openPickedFolders(join(serviceFolder, 'folders.json'))
  const host: EngineHost = {
    backendUrl: address,
    deviceToken: deviceToken.get,
    isPicked: folder => !!folders.resolve(folder),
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
  const { velmoraMcp, forEngines } = newToolServers(window, account, serviceFolder)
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
  // The page finds these objects on its `window`, with all of their functions.
  const bridges = { velmoraDesktop, velmoraCode, velmoraMcp, workspace }
  await window.open({ folder: join(buildFolder, 'page'), settings: { ...settings, service: address } }, bridges)
}

start().catch(async (error: Error) => {
  console.error(`Velmora can't start. ${error.message}`)
  await stopPrograms()
  process.exit(1)
})
