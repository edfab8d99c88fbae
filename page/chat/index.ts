import { html } from '../kernel/markup'
import { services } from '../kernel/services'
import { conversation } from './actions'
import { messageList } from './list'
import { fillPrompt, promptBox } from './prompt-box'
import { abortAIStream, requestNewResponse, stopEverything } from './reply'

const chat = {
  /** The open thread's conversation, with the prompt box under it. */
  view: () => html`<div class="conversation">${messageList()} ${promptBox()}</div>`,
  /** Ends every request that runs; what has arrived is kept with its thread. */
  stopEverything,
  abortAIStream,
}

declare module '../kernel/services' {
  interface Services {
    chat?: typeof chat
  }
}
services.chat = chat

conversation.onAgain = message => void requestNewResponse(message)
conversation.fillPrompt = fillPrompt
