import { statSync } from 'node:fs'
import { type CodeProvider, type CodeStartConfig, type EngineHost, FOLDER_GONE } from '../../common/coding'
import { failure } from './failure'

/** Throws if the folder doesn't exist, or wasn't picked on this device. */
export const checkFolder = (folder: unknown, { isPicked }: Pick<EngineHost, 'isPicked'>) => {
  if (typeof folder !== 'string') throw new Error('Selecione uma pasta de trabalho válida.')
  const pasta = folder
  if (!statSync(folder, { throwIfNoEntry: false })?.isDirectory()) {
    throw failure({ text: FOLDER_GONE, values: { pasta } })
  }
  if (!isPicked(folder)) {
    throw failure({
      text: 'A pasta {pasta} ainda não foi escolhida neste computador. Escolha-a para abri-la.',
      values: { pasta },
    })
  }
  return folder
}

const idOf = (model: CodeProvider['models'][number]) => (typeof model === 'string' ? model : model.id)

/** The names of an API's models, by their ids. */
export const modelsOf = ({ provedor }: CodeStartConfig): Record<string, string> => {
  const { models = [], defaultModel } = provedor ?? {}
  const named = models.map(model => [idOf(model), (typeof model === 'object' && model.name) || idOf(model)])
  const found = Object.fromEntries(named.filter(([id]) => id))
  return Object.keys(found).length || !defaultModel ? found : { [defaultModel]: defaultModel }
}

/** The model for sessions that don't name one. */
export const defaultModelOf = (config: CodeStartConfig) =>
  config.provedor?.defaultModel || Object.keys(modelsOf(config))[0] || ''
