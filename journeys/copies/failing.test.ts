import { expect, test } from 'vitest'
import { conversation, newThread, replyEnds, send } from '../conversation'
import { ana, enter, newDevice, temporaryFolder } from '../kit'
import { type Asked, says, startScriptedApi } from '../scripted-api'
import { startSeveral } from './several'

test('when a copy dies during an answer, another one answers the second try', async () => {
  const api = await startScriptedApi()
  const all = await startSeveral({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_NOSSA: JSON.stringify({ baseUrl: `${api.url}/v1`, models: ['modelo-a'] }),
  })
  const page = await (await newDevice()).newPage()
  await enter(page, all.url, ana, all.invite)
  await newThread(page, 'Histórias')
  const asked = new Promise<Asked>(done => {
    api.answer = one => {
      if (!one.body.stream) return says('Resumo.')(one)
      one.say('Era uma vez ')
      done(one)
    }
  })
  await send(page, 'Conte uma história')
  await conversation(page).getByText('Era uma vez').waitFor()
  await asked
  await all.answering().stop('SIGKILL')
  await replyEnds(page)
  // The partial answer stays, marked as cut off.
  expect(await conversation(page).innerText()).toMatch(/Era uma vez[\s\S]*A resposta foi cortada no meio/)
  api.answer = says('Era uma vez um gato.')
  await send(page, 'Continue')
  await conversation(page).getByText('um gato.').waitFor()
})
