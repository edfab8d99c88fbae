import { messageKinds } from '../chat/bubble'
import { promptGates, promptRoutes } from '../chat/send'
import { t } from '../kernel/language'
import { copyPicture, pictureCard } from './card'
import { makeAgain, requestImageGeneration } from './make'

// Picture APIs need a text, not only files.
promptGates.add({
  name: 'picture',
  order: 45,
  check: prompt =>
    !prompt.text &&
    promptRoutes.rows.find(route => route.takes(prompt))?.name === 'picture' &&
    t('Descreva a imagem que quer gerar...'),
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
