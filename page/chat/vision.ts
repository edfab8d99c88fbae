import { type ModelMessage, withUnseenPicturesNote } from '../../common/chat'
import { fileStorage, fileToBase64 } from '../kernel/files'
import { translatedError } from '../kernel/language'
import { pictureForModels } from '../kernel/picture'
import { accountState, state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { isLocal } from '../models/settings'
import { isVault } from '../threads/thread'
import type { ApiMessage } from './history'
import type { ModelRequest } from './request'

declare module '../kernel/state' {
  interface State {
    /** Pictures as data URLs for models, by their keys in the file store. */
    pictureAddresses: Map<string, Promise<string | null>>
  }
}
accountState(() => ({ pictureAddresses: new Map() }))

/** Why a request's pictures can't be sent. */
export const noVisionError = ({ thread }: ModelRequest) =>
  isVault(thread)
    ? translatedError(
        'Imagens são lidas na nuvem, e esta thread é privada (Modo Cofre): só o texto vai para o seu servidor local.',
      )
    : translatedError(
        'Nenhuma API com modo vision configurada. Ative uma API com vision (ex.: DeepSeek, GPT-4o, Gemini) em Configurações → IA.',
      )

/**
 * The request for a model with vision: of the chosen API, or else of the first one that has any. Null if there is none, and for a
 * Vault thread.
 */
export const resolverAlvoVision = (request: ModelRequest): ModelRequest | null => {
  if (isVault(request.thread)) return null
  const visionProviders = state.localSettings.providers.filter(one => one.vision && !isLocal(one))
  const target = visionProviders.find(one => one.provider === request.provider) ?? visionProviders[0]
  if (!target) return null
  const { provider, visionModel, models } = target
  const model = visionModel || target.model || models[0] || ''
  // The mode's temperature is meant for writing, not for looking at pictures.
  return { ...request, channel: 'cloud', provider, model, temperature: undefined }
}

/** The request as it is sent for the thread's prompts: with pictures among them, it goes to a model with vision. */
export const withVisionIfNeeded = (request: ModelRequest): ModelRequest => {
  const hasPictures = request.thread?.messages.some(
    one => one.role === 'user' && !one.inactive && one.imageRefs?.length,
  )
  return (hasPictures && resolverAlvoVision(request)) || request
}

const readPicture = async (key: string) => {
  const file = await fileStorage.getFile(key)
  return file && fileToBase64(await pictureForModels(file))
}

/** A picture as a data URL; null if this device doesn't have it or can't read it. */
const dataUrlOf = (key: string) => {
  const cache = state.pictureAddresses
  if (!cache.has(key))
    cache.set(
      key,
      readPicture(key).catch(() => null),
    )
  return cache.get(key)!
}

/** How many pictures of a conversation are sent with a request, the newest ones. */
const MAX_PICTURES = 10

/** Tells the person why a prompt's pictures aren't sent. For earlier prompts, they were told then. */
const tellUnseen = (messages: ApiMessage[], { message }: Error) => {
  if (messages.findLast(({ role }) => role === 'user')?.imageRefs) coopToast(message)
}

/** To be called when an API has refused the pictures. Throws if the prompt is only about them; otherwise the person is told. */
export const handleRefusedPictures = (messages: ApiMessage[]) => {
  if (messages.some(({ isOfPictures }) => isOfPictures))
    throw translatedError('A API deste modelo não aceitou a imagem: escolha outro com vision em Configurações → IA')
  const error = translatedError(
    'A API deste modelo não aceitou as imagens, e a resposta só considera o texto. Escolha um modelo com vision em Configurações → IA.',
  )
  tellUnseen(messages, error)
}

/** Adds the pictures to a conversation, and directs the request to a model with vision. */
export const withPictures = async (
  request: ModelRequest,
  messages: ApiMessage[],
): Promise<{ request: ModelRequest; messages: ModelMessage[] }> => {
  const keys = messages.flatMap(({ imageRefs }) => imageRefs ?? []).slice(-MAX_PICTURES)
  if (!keys.length) return { request, messages: messages.map(({ role, content }) => ({ role, content })) }
  const target = resolverAlvoVision(request)
  if (!target) {
    tellUnseen(messages, noVisionError(request))
    const textOnly = messages.map(({ role, content, imageRefs }) => ({
      role,
      content: imageRefs ? withUnseenPicturesNote(content, 'o modelo desta conversa só recebe texto') : content,
    }))
    return { request, messages: textOnly }
  }
  const addresses = new Map(await Promise.all(keys.map(async key => [key, await dataUrlOf(key)] as const)))
  const converted = messages.map(({ role, content, imageRefs = [] }): ModelMessage => {
    const urls = imageRefs.flatMap(key => addresses.get(key) ?? [])
    const missing = imageRefs.map(key => addresses.get(key)).filter(address => !address)
    const why = missing.includes(null)
      ? 'há arquivos que este aparelho não tem ou não consegue abrir'
      : `só vão junto as últimas ${MAX_PICTURES} da conversa`
    const text = missing.length ? withUnseenPicturesNote(content, why) : content
    if (!urls.length) return { role, content: text }
    const pictures = urls.map(url => ({ type: 'image_url' as const, image_url: { url } }))
    return { role, content: [{ type: 'text', text }, ...pictures] }
  })
  // This also applies if the device has none of the pictures, so that the same model answers on every device.
  return { request: target, messages: converted }
}
