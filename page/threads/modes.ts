import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { accountState, state } from '../kernel/state'
import { saveThread } from './store'
import { activeThread, type Thread } from './thread'

declare module '../kernel/state' {
  interface State {
    imageAspectRatio: string
    /** Empty: the format's first size. */
    imageResolution: string
  }
}
accountState(() => ({ imageAspectRatio: '1:1', imageResolution: '' }))

/** The picture formats with their sizes, width*height as the request takes them; the first one is the default. */
export const IMAGE_FORMATS: Record<string, { label: string; sizes: string[] }> = {
  '1:1': { label: '1:1 Quadrado', sizes: ['1280*1280', '1440*1440'] },
  '16:9': { label: '16:9 Widescreen', sizes: ['1696*960', '1920*1080'] },
  '9:16': { label: '9:16 Vertical', sizes: ['960*1696', '1080*1920'] },
  '4:5': { label: '4:5 Retrato', sizes: ['1152*1440', '1280*1600'] },
  '5:4': { label: '5:4 Paisagem', sizes: ['1440*1152', '1600*1280'] },
}

export const imageSizes = (ratio = state.imageAspectRatio) => IMAGE_FORMATS[ratio]?.sizes ?? ['1280*1280']

/** The size for a format, or its first one if `size` doesn't fit. The defaults are those of the open thread. */
export const getImageRatioSize = (ratio = state.imageAspectRatio, size = state.imageResolution) =>
  imageSizes(ratio).includes(size) ? size : imageSizes(ratio)[0]

const saveFields = (fields: Partial<Thread>, thread = activeThread()) => {
  if (thread) {
    Object.assign(thread, fields)
    void saveThread(thread)
  }
  redraw()
}

export const onModeChange = (mode: Thread['mode']) => {
  state.currentMode = mode || 'texto'
  saveFields({ mode: state.currentMode })
}

export const setImageRatio = (ratio: string) => {
  state.imageAspectRatio = ratio
  state.imageResolution = activeThread()?.imageRes ?? ''
  saveFields({ imageRatio: ratio })
}

export const setImageResolution = (size: string) => {
  state.imageResolution = size
  saveFields({ imageRes: size })
}

/** Turns the model's reasoning on or off for a thread, or without one for the thread that begins next. */
export const setTracker = (thread: Thread | undefined, on: boolean) => {
  if (thread === activeThread()) state.trackerEnabled = on
  saveFields({ tracker: on }, thread)
}

/** Restores the mode and the picture format of the open thread. */
export const restoreThreadMode = () => {
  const thread = activeThread()
  state.currentMode = thread?.mode ?? 'texto'
  state.trackerEnabled = thread?.tracker === true
  state.imageAspectRatio = thread?.imageRatio ?? '1:1'
  state.imageResolution = thread?.imageRes ?? ''
}

export const promptPlaceholder = () =>
  state.currentMode === 'codigo'
    ? t('Descreva o que precisa programar...')
    : state.currentMode === 'imagem'
      ? t('Descreva a imagem que quer gerar...')
      : t('Digite seu prompt...')
