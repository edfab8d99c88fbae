import { messageKinds } from '../chat/bubble'
import { promptRoutes } from '../chat/send'
import { copyPicture, pictureCard } from './card'
import { makeAgain, requestImageGeneration } from './make'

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
