import { spawn } from 'node:child_process'
import { accessSync, constants } from 'node:fs'
import { delimiter, join, resolve } from 'node:path'
import { withoutSettings } from './settings'

/** Browsers that show a page in a window of its own, by their commands; on Windows and macOS by their usual places. */
const BROWSERS: Record<string, string[]> = {
  linux: [
    'chromium',
    'chromium-browser',
    'google-chrome',
    'google-chrome-stable',
    'microsoft-edge',
    'brave-browser',
    'vivaldi',
  ],
  darwin: ['Google Chrome', 'Microsoft Edge', 'Chromium', 'Brave Browser'].map(
    name => `/Applications/${name}.app/Contents/MacOS/${name}`,
  ),
  win32: [process.env.PROGRAMFILES, process.env['PROGRAMFILES(X86)'], process.env.LOCALAPPDATA].flatMap(folder =>
    folder
      ? [join(folder, 'Google/Chrome/Application/chrome.exe'), join(folder, 'Microsoft/Edge/Application/msedge.exe')]
      : [],
  ),
}

/** The path of an installed program, by the names that it may have on the search path, or by its full path. */
export const findProgram = (...names: string[]) =>
  (process.env.PATH ?? '')
    .split(delimiter)
    .filter(Boolean)
    .flatMap(folder => names.map(name => resolve(folder, name)))
    .find(path => {
      try {
        accessSync(path, constants.X_OK)
        return true
      } catch {
        return false
      }
    })

/** Whether there is anything to show a window on. */
export const hasScreen = () => process.platform !== 'linux' || !!(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)

/** The browsers of this machine that can show a window without tabs. */
export const findBrowsers = () => (BROWSERS[process.platform] ?? []).flatMap(name => findProgram(name) ?? [])

export const findBrowser = (): string | undefined => findBrowsers()[0]

const OPEN_COMMANDS: Record<string, string[]> = {
  darwin: ['open'],
  // `start` would need a shell, which gives characters such as & in an address a meaning of their own.
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
}

/** Starts a program that outlives this one. If it can't be started, nothing happens. */
const launch = ([command, ...args]: string[]) =>
  spawn(command, args, { detached: true, stdio: 'ignore', env: withoutSettings(process.env) })
    .on('error', () => {})
    .unref()

/** Opens an address in the person's default browser. */
export const openAddress = (url: string) => launch([...(OPEN_COMMANDS[process.platform] ?? ['xdg-open']), url])

/** Shows the page: in a window of its own where a browser can, else in the default browser; not without a display. */
export const openWindow = (url: string) => {
  if (!hasScreen()) return
  const browser = findBrowser()
  if (browser) launch([browser, `--app=${url}`])
  else openAddress(url)
}
