import { spawn } from 'node:child_process'
import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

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

const found = (command: string) => {
  const places = command.includes('/') || command.includes('\\') ? [''] : (process.env.PATH ?? '').split(delimiter)
  return places
    .map(place => (place ? join(place, command) : command))
    .find(path => {
      try {
        accessSync(path, constants.X_OK)
        return true
      } catch {
        return false
      }
    })
}

/** Shows the page: in a window of its own where a browser can, else in the default browser; not without a display. */
export const openWindow = (url: string) => {
  const { platform, env } = process
  if (platform === 'linux' && !env.DISPLAY && !env.WAYLAND_DISPLAY) return
  const browser = (BROWSERS[platform] ?? []).map(found).find(Boolean)
  const [command, ...args] = browser
    ? [browser, `--app=${url}`]
    : platform === 'darwin'
      ? ['open', url]
      : platform === 'win32'
        ? ['cmd', '/c', 'start', '', url]
        : ['xdg-open', url]
  // Who can't be shown a window still has the printed address.
  spawn(command, args, { detached: true, stdio: 'ignore' })
    .on('error', () => {})
    .unref()
}
