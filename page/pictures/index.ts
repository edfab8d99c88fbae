import { messageKinds } from '../chat/bubble'
import { promptGates, promptRoutes } from '../chat/send'
import { t } from '../kernel/language'
import { coopToast } from '../kernel/notice'
import { copyPicture, pictureCard } from './card'
import { makeAgain, requestImageGeneration } from './make'

// Files alone tell no picture API anything.
promptGates.add({
  name: 'picture',
  order: 45,
  keeps(prompt) {
    const lacksWords = !prompt.text && promptRoutes.rows.find(route => route.takes(prompt))?.name === 'picture'
    if (lacksWords) coopToast(t('Descreva a imagem que quer gerar...'))
    return lacksWords
  },
})

promptRoutes.add({
  name: 'picture',
  order: 20,
  takes: ({ thread }) => thread.mode === 'imagem',
  run: requestImageGeneration,
})
messageKinds.add({
  name: 'picture',
  draws: ({ picture, genImageUrl }) => !!picture || !!genImageUrl,
  view: pictureCard,
  copy: copyPicture,
  again: makeAgain,
})
