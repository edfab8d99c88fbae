import type { ModelMessage } from '../../common/chat'

export const textOf = ({ content }: ModelMessage) =>
  typeof content === 'string' ? content : content.map(part => (part.type === 'text' ? part.text : '')).join('\n')

export const picturesOf = ({ content }: ModelMessage) =>
  typeof content === 'string' ? 0 : content.filter(part => part.type === 'image_url').length
