import { expect, test } from 'vitest'
import { conversation, newThread, send, waitForReply } from '../conversation'
import { ana, newDevice, signInNewAccount, temporaryFolder } from '../kit'
import { type ScriptedRequest, says, startScriptedApi } from '../scripted-api'
import { startCopies } from './service-copies'

test('when a copy dies during an answer, another one answers the second try', async () => {
  const api = await startScriptedApi()
  const cluster = await startCopies({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_NOSSA: JSON.stringify({ baseUrl: `${api.url}/v1`, models: ['modelo-a'] }),
  })
  const page = await (await newDevice()).newPage()
  await signInNewAccount(page, cluster.url, ana, cluster.invite)
  await newThread(page, 'Histórias')
  const asked = new Promise<ScriptedRequest>(done => {
    api.answer = one => {
      if (!one.body.stream) return says('Resumo.')(one)
      one.say('Era uma vez ')
      done(one)
    }
  })
  await send(page, 'Conte uma história')
  await conversation(page).getByText('Era uma vez').waitFor()
  await asked
  await cluster.answering().stop('SIGKILL')
  await waitForReply(page)
  // The partial answer stays, marked as cut off.
  expect(await conversation(page).innerText()).toMatch(/Era uma vez[\s\S]*A resposta foi cortada no meio/)
  api.answer = says('Era uma vez um gato.')
  await send(page, 'Continue')
  await conversation(page).getByText('um gato.').waitFor()
})
