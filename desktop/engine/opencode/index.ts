import type { ToolServers } from '../../../common/mcp/summary'
import { newEngine } from '../engine'
import { failure } from '../failure'
import { guideIn } from '../project'
import { PROVIDER, READER } from './config'
import { findPlugins } from './plugins'
import { runOpencode } from './running'
import { newSession, type OutsideSession } from './session'

/** Fails for a folder in which the program would run whatever stands there. */
const checkPlugins = async (folder: string) => {
  const lugar = await findPlugins(folder)
  if (!lugar) return
  throw failure({
    text: '{lugar} faria o opencode rodar programas sem perguntar a você. Use o Artífice nesta pasta, ou apague isso se não conhece.',
    values: { lugar },
  })
}

export { lerLogErros } from './log'
export { findOpencode } from './program'

/** The outside program `opencode`, for those who have it, in the form of our own engine. */
export const newOpencode = (servers: ToolServers) =>
  newEngine<OutsideSession>('opencode', async (config, models, listeners) => {
    await checkPlugins(config.cwd)
    const { client, guards, ...running } = await runOpencode(config, models, servers, listeners)
    return {
      ...running,
      async begin(dir, modelo) {
        await checkPlugins(dir)
        // Without a title it would ask a model for one, which nobody reads and which counts as a message.
        const { id } = await client.ask<{ id: string }>('POST', '/session', dir, { title: 'Velmora' })
        // Its tools would do whatever they like there.
        if (!guards(dir))
          throw new Error(
            'Esta versão do opencode não deixa o Velmora perguntar a você antes de cada ação. Use a 1.19.5, ou o Artífice.',
          )
        // It gets its models ready only when it is first asked for them. While somebody writes their prompt nobody waits for that.
        client.ask('GET', '/config/providers', dir).catch(() => {})
        return newSession(id, dir, modelo)
      },
      isRunning: ({ state }) => state !== 'idle',
      async prompt(session, text) {
        const { id, dir, modelo } = session
        Object.assign(session, { state: 'sent', turn: new AbortController() })
        // It starts its tool servers for whoever asks first. A prompt that is stopped meanwhile would end that for all later ones.
        client.ask('GET', '/mcp', dir).catch(() => {})
        try {
          await client.ask('POST', `/session/${id}/prompt_async`, dir, {
            ...(running.settings.acesso === 'readonly' && { agent: READER }),
            model: { providerID: PROVIDER, modelID: modelo },
            // The program reads it by itself only together with a repository's settings.
            system: await guideIn(dir),
            parts: [{ type: 'text', text }],
          })
        } catch (error) {
          session.state = 'idle'
          throw error
        }
      },
    }
  })
