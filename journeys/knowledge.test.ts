import { readFileSync } from 'node:fs'
import type { Page, Route } from 'playwright-core'
import { expect, test } from 'vitest'
import type { KnowledgeStatus } from '../common/knowledge'
import { conversation, dropFiles, goToGrid, isStored, newThread, openThread, send, waitForReply } from './conversation'
import { ana, newDevice, newGate, signInNewAccount, startVelmora, temporaryFolder } from './kit'
import { type ScriptedRequest, says, startScriptedApi } from './scripted-api'

/** The model's analysis of each part of a document. */
const analysis = {
  resumo: 'Regras da piscina do condomínio.',
  nodes: [
    { id: 'piscina', label: 'Piscina', type: 'conceito', summary: 'Aquecida só aos sábados.' },
    { id: 'sindico', label: 'Carlos Lima', type: 'pessoa', summary: 'O síndico.' },
  ],
  edges: [{ source: 'sindico', target: 'piscina', relation: 'cuida da' }],
  perguntas: {},
}

/** Whether a request is for the analysis of a document, and not a person's prompt. */
const isAnalysis = ({ question }: ScriptedRequest) => /^(Documento:|Analise o texto abaixo)/.test(question)

const promptOf = ({ body }: ScriptedRequest) => JSON.stringify(body.messages)

const RULES = '# Regras\n\nA piscina é aquecida somente aos sábados de junho a agosto.'
const rules = { name: 'regras.md', mimeType: 'text/markdown', buffer: Buffer.from(RULES) }

const openKnowledge = (page: Page) => page.getByRole('button', { name: 'Conhecimento', exact: true }).click()
const dialog = (page: Page) => page.getByRole('dialog', { name: 'Conhecimento da Thread' })
const close = (page: Page) => dialog(page).getByRole('button', { name: 'Fechar', exact: true }).click()

/** Creates a base for several threads, and links the open thread to it. */
const linkNewBase = async (page: Page, name: string) => {
  await openKnowledge(page)
  await page.getByRole('button', { name: 'Nova base' }).click()
  await page.getByLabel('Nome da nova base de conhecimento:').last().fill(name)
  await page.getByRole('button', { name: 'Salvar' }).click()
  await close(page)
  await page.getByRole('combobox', { name: 'Base de Conhecimento' }).selectOption(name)
}

/** Drops a file on the dialog. */
const drop = async (page: Page, file: { name: string; mimeType: string; buffer: Buffer }) => {
  const dataTransfer = await page.evaluateHandle(
    ({ name, type, bytes }) => {
      const data = new DataTransfer()
      data.items.add(new File([Uint8Array.from(atob(bytes), one => one.charCodeAt(0))], name, { type }))
      return data
    },
    { name: file.name, type: file.mimeType, bytes: file.buffer.toString('base64') },
  )
  await dialog(page).locator('.kb-drop').dispatchEvent('drop', { dataTransfer })
}

/** The number of threads whose knowledge graph is stored on this device. */
const countGraphs = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<number>(done => {
        const opening = indexedDB.open('velmora-knowledge')
        opening.onsuccess = () => {
          const counting = opening.result.transaction('graphs').objectStore('graphs').count()
          counting.onsuccess = () => done(counting.result)
          opening.result.close()
        }
      }),
  )

/** The documents that have a card in the threads stored on this device. */
const cardsOn = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<string[]>(done => {
        const opening = indexedDB.open('Pendrel')
        opening.onsuccess = () => {
          const prefix = IDBKeyRange.bound('pendrel-threads', 'pendrel-threads~')
          const reading = opening.result.transaction('kv').objectStore('kv').getAll(prefix)
          reading.onsuccess = () =>
            done(
              reading.result.flatMap(({ value }) =>
                JSON.parse(value).messages.flatMap(
                  ({ analysis }: { analysis?: { name: string } }) => analysis?.name ?? [],
                ),
              ),
            )
          opening.result.close()
        }
      }),
  )

/** Remembers the stored queue of analyses. The returned function restores it, as if the page had closed too early. */
const rememberQueue = async (page: Page) => {
  const remembered = await page.evaluateHandle(async () => {
    const database = await new Promise<IDBDatabase>(done => {
      const opening = indexedDB.open('Pendrel')
      opening.onsuccess = () => done(opening.result)
    })
    const read = (store: string) =>
      new Promise<{ key?: string; id?: string; value?: string }[]>(done => {
        const reading = database.transaction(store).objectStore(store).getAll()
        reading.onsuccess = () =>
          done(reading.result.filter(({ key, id }) => (key ?? id).startsWith('pendrel-analyses:')))
      })
    const [kv, files] = [await read('kv'), await read('files')]
    for (const record of kv) record.value = JSON.stringify({ ...JSON.parse(record.value!), failure: undefined })
    return { database, all: { kv, files } }
  })
  return () =>
    remembered.evaluate(async ({ database, all }) => {
      const writing = database.transaction(Object.keys(all), 'readwrite')
      for (const [store, records] of Object.entries(all)) {
        for (const record of records) writing.objectStore(store).put(record)
      }
      await new Promise(done => {
        writing.oncomplete = done
      })
      database.close()
    })
}

/** Starts a service with a scripted model, and signs in. */
const begin = async () => {
  const api = await startScriptedApi()
  const service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_COMUM: JSON.stringify({ baseUrl: `${api.url}/v1`, models: api.models }),
  })
  const page = await (await newDevice()).newPage()
  await signInNewAccount(page, service.url, ana, service.invite)
  return { api, service, page }
}

test('a PDF can be added to a thread’s knowledge base, used in answers, copied to another thread and removed', async () => {
  const { api, service, page } = await begin()
  const analysisGate = newGate()
  api.answer = async asked => {
    if (isAnalysis(asked)) await analysisGate.opened
    says(isAnalysis(asked) ? JSON.stringify(analysis) : 'Respondido.')(asked)
  }

  await newThread(page, 'Migração')
  await openKnowledge(page)
  const pdf = readFileSync('common/extract/fixtures/riscos-virada.pdf')
  await drop(page, { name: 'riscos.pdf', mimeType: 'application/pdf', buffer: pdf })
  await page.getByRole('button', { name: 'Continuar' }).click()
  await dialog(page).getByText('lendo as partes do documento').waitFor()
  await conversation(page).getByText('lendo as partes do documento').waitFor()
  analysisGate.open()
  await dialog(page).getByText('Pronto! 2 conceitos, 1 relações.').waitFor()
  await dialog(page).getByTitle('Abrir a análise em .md').click()
  await page.getByRole('dialog', { name: 'riscos.pdf' }).getByText(analysis.resumo).waitFor()
  await page.getByRole('dialog', { name: 'riscos.pdf' }).getByRole('button', { name: 'Fechar' }).click()
  await close(page)
  await conversation(page).getByText('"riscos.pdf" entrou na base desta thread: 2 conceitos, 1 relações.').waitFor()

  /** Asks a question, and returns the messages that the model got with it. */
  const ask = async (question: string) => {
    await send(page, question)
    await expect.poll(() => api.requests.some(asked => asked.question === question)).toBe(true)
    await waitForReply(page)
    return promptOf(api.requests.find(asked => asked.question === question)!)
  }
  const source = conversation(page).locator('.knowledge-chip').getByText('riscos.pdf')
  expect(await ask('Quais são os riscos da virada?')).toContain('segundo fornecedor homologado')
  await source.waitFor()

  // Some models only think at first. The second try gets no passages, so it has the analysis of the document.
  const { answer } = api
  api.answer = asked => (promptOf(asked).includes('segundo fornecedor') ? says('', 'Vou ver.') : answer)(asked)
  await ask('Que riscos traz o fornecedor?')
  expect(promptOf(api.requests.findLast(({ question }) => question === 'Que riscos traz o fornecedor?')!)).toContain(
    analysis.resumo,
  )
  api.answer = answer

  const other = await page.context().newPage()
  await other.goto(service.url)
  await openThread(other, 'Migração')
  await other.getByText('Base desta thread (padrão)').first().waitFor()
  await linkNewBase(page, 'Virada 2027')
  const chosen = page.getByRole('combobox', { name: 'Base de Conhecimento' })
  await page.getByText('A base deste projeto ainda não tem documentos.').waitFor()
  await other.getByText('Base pessoal · Virada 2027').waitFor()
  await other.close()
  await openKnowledge(page)
  await page.getByRole('button', { name: 'Promover para o projeto' }).click()
  await page.getByRole('button', { name: 'Compartilhar' }).click()
  await page.getByText('Promovido! Base do projeto agora tem 2 conceitos.').waitFor()
  await page.getByRole('button', { name: 'OK' }).click()
  await close(page)

  await newThread(page, 'Compras')
  await chosen.selectOption('Virada 2027')
  expect(await ask('O que fazer quando o fornecedor atrasa?')).toContain('segundo fornecedor homologado')
  await source.waitFor()

  // The dialog that chooses the knowledge base opens before the file was read.
  await page.route(/assets\/worker-/, () => {})
  await dropFiles(page.locator('#filesContent'), [{ name: rules.name, bytes: rules.buffer }])
  await page.getByRole('button', { name: 'Analisar e enviar para base de conhecimento' }).click()
  await page.getByText('Base do projeto', { exact: true }).click()
  await page.getByRole('button', { name: 'Continuar' }).click()
  await page.unroute(/assets\/worker-/)
  const learnt = '"regras.md" entrou na base do projeto "Virada 2027": 2 conceitos, 1 relações.'
  await conversation(page).getByText(learnt).waitFor()

  await newThread(page, 'Balanço')
  const importMigration = async () => {
    await page.getByRole('button', { name: 'Mais ações' }).click()
    await page.getByRole('button', { name: 'Importar conhecimento' }).click()
    await page.getByRole('listitem').filter({ hasText: 'Migração' }).getByRole('button', { name: 'Importar' }).click()
  }
  await importMigration()
  await conversation(page)
    .getByText('Conversa da thread "Migração" analisada e adicionada à base desta thread: 2 conceitos, 1 relações.')
    .waitFor()
  await conversation(page).getByText('Base de conhecimento da thread importada: 2 conceitos, 1 relações.').waitFor()
  await page.getByText('Ver conversa completa (.md)').click()
  await conversation(page).getByText('Quais são os riscos da virada?').waitFor()

  await openThread(page, 'Migração')
  await chosen.selectOption('Base desta thread (padrão)')
  await page.getByRole('button', { name: 'Remover da base: riscos.pdf' }).click()
  await page.getByRole('dialog').last().getByRole('button', { name: 'Remover', exact: true }).click()
  await page.getByText('A base desta thread ainda não tem documentos.').waitFor()
  const sent = await ask('E o fornecedor, o que fazer com ele?')
  expect(sent).not.toContain('segundo fornecedor homologado')
  expect(sent).not.toContain(analysis.resumo)

  // Once the conversation has gone on, importing it again replaces its first version.
  await openThread(page, 'Balanço')
  await importMigration()
  await conversation(page).getByText('Removido da base').waitFor()
  const imported = page.locator('.kb-panel .kb-doc', { hasText: 'Conversa importada - Migração.md' })
  await expect.poll(() => imported.count()).toBe(1)

  // Only threads with a knowledge base of their own at the service warn that it is deleted there later.
  await goToGrid(page)
  for (const [title, stays] of Object.entries({ Balanço: 1, Migração: 0, Compras: 0 })) {
    const card = page.getByRole('article', { name: title, exact: true })
    await card.getByTitle('Sincronizada: IA na nuvem').waitFor()
    await card.getByRole('button', { name: 'Arquivar ou excluir' }).click()
    await card.getByRole('button', { name: 'Excluir permanentemente' }).click()
    const question = page.getByRole('dialog', { name: `Excluir permanentemente a thread "${title}"?` })
    await question.waitFor()
    expect(await question.getByText('só sai da nuvem').count(), title).toBe(stays)
    await question.getByRole('button', { name: 'Cancelar' }).click()
  }
})

test('importing a conversation again keeps what another one with the same words has brought', async () => {
  const { api, page } = await begin()
  api.answer = asked => says(isAnalysis(asked) ? JSON.stringify(analysis) : 'Respondido.')(asked)
  const ask = async (question: string) => {
    await send(page, question)
    await waitForReply(page)
  }
  for (const title of ['Plano', 'Plano']) {
    await newThread(page, title)
    await ask('Quanto custa o plano?')
  }
  const cards = conversation(page).getByText('Conversa da thread "Plano" analisada')
  const importPlan = async (lastQuestion: string, at = 0) => {
    const count = await cards.count()
    await page.getByRole('button', { name: 'Mais ações' }).click()
    await page.getByRole('button', { name: 'Importar conhecimento' }).click()
    const plans = page.getByRole('listitem').filter({ hasText: lastQuestion })
    await plans.getByRole('button', { name: 'Importar' }).nth(at).click()
    await expect.poll(() => cards.count()).toBe(count + 1)
  }
  await newThread(page, 'Balanço')
  await importPlan('Quanto custa o plano?')
  await importPlan('Quanto custa o plano?', 1)
  await goToGrid(page)
  await page.getByRole('button', { name: 'Abrir: Plano' }).first().click()
  await ask('E com desconto?')
  await openThread(page, 'Balanço')
  await importPlan('E com desconto?')
  await expect.poll(() => page.locator('.kb-panel .kb-doc').count()).toBe(2)
  expect(await conversation(page).getByText('Removido da base').count()).toBe(0)
})

test('documents that are analysed while somebody shares others stay in their thread', async () => {
  const { api, page } = await begin()
  const gates = { 'às dez': newGate(), 'atas.md': newGate(), 'multas.md': newGate(), 'obras.md': newGate() }
  api.answer = async asked => {
    for (const [words, gate] of Object.entries(gates)) if (promptOf(asked).includes(words)) await gate.opened
    says(JSON.stringify(analysis))(asked)
  }
  await newThread(page, 'Condomínio')
  await linkNewBase(page, 'Moradores')
  await openKnowledge(page)
  const add = async (name: string, text = RULES) => {
    await drop(page, { ...rules, name, buffer: Buffer.from(text) })
    await page.getByRole('button', { name: 'Continuar' }).click()
  }
  await add('regras.md')
  await dialog(page).locator('.kb-doc').getByText('regras.md').waitFor()
  for (const name of ['atas.md', 'multas.md']) await add(name)
  await add('regras.md', 'A piscina fecha às dez.')
  await page.getByRole('button', { name: 'Substituir' }).click()
  await add('obras.md')
  // The list keeps the first version for now, since the other documents are still being analysed.
  gates['às dez'].open()
  await conversation(page).getByText('Removido da base').waitFor()

  /** Clicks the button, lets another document be analysed before the request arrives, and checks what the project then has. */
  const share = async (button: string, late: keyof typeof gates, ...shared: string[]) => {
    const finishLate = async (route: Route) => {
      gates[late].open()
      await conversation(page).getByText(`"${late}" entrou na base desta thread`).waitFor()
      await route.continue()
    }
    await page.route(/knowledge\/(promote|export)$/, finishLate, { times: 1 })
    await page.getByRole('button', { name: button, exact: true }).click()
    await page.getByRole('button', { name: 'OK' }).click()
    const documents = page.locator('.kb-panel .kb-doc .cut')
    await expect.poll(async () => (await documents.allInnerTexts()).sort()).toEqual(shared)
  }
  await page.getByRole('button', { name: 'Promover para o projeto' }).click()
  await share('Compartilhar', 'atas.md', 'regras.md')
  await page.getByRole('button', { name: 'Exportar base' }).click()
  await page.getByLabel('Base de destino').selectOption('Moradores')
  await share('Exportar', 'multas.md', 'atas.md', 'regras.md')

  await page.getByRole('button', { name: 'Exportar base' }).click()
  await page.getByRole('checkbox', { name: /multas.md/, checked: true }).waitFor()
  gates['obras.md'].open()
  await page.getByRole('checkbox', { name: /obras.md/, checked: false }).waitFor()
})

test('the analysis of a document survives reloads and lost connections, and can be repeated after an error', async () => {
  const { api, service, page } = await begin()
  await newThread(page, 'Condomínio')
  const file = page.locator('.files-panel').getByRole('listitem')
  const upload = async (name: string) => {
    await dropFiles(page.locator('#filesContent'), [{ name, bytes: rules.buffer }])
    await page.getByRole('button', { name: 'Analisar e enviar para base de conhecimento' }).click()
    await page.getByRole('button', { name: 'Continuar' }).click()
  }

  const firstRequest = new Promise<ScriptedRequest>(done => {
    api.answer = one => isAnalysis(one) && done(one)
  })
  await upload('regras.md')
  const asked = await firstRequest
  api.answer = asked => says(isAnalysis(asked) ? JSON.stringify(analysis) : 'Respondido.')(asked)
  // Two windows start at the same time, and one of them continues the analysis.
  const [holder, other] = [await page.context().newPage(), await page.context().newPage()]
  await holder.goto(`${service.url}/coop-guest.html`)
  const lock = await holder.evaluateHandle(async () => {
    const { held } = await navigator.locks.query()
    const { name } = held!.find(({ name }) => name!.includes('analyses'))!
    const free = new Promise<void>(done => {
      void navigator.locks.request(name!, async () => {
        done()
        const bothWait = async () =>
          (await navigator.locks.query()).pending!.filter(one => one.name === name).length > 1
        while (!(await bothWait())) await new Promise(next => setTimeout(next, 50))
      })
    })
    return { free }
  })
  // The old page sees the analysis fail before the new one arrives, as in Firefox, where a reload first closes all connections.
  const cut = async (route: Route) => {
    asked.refuse(401, { error: 'Bad key' })
    await lock.evaluate(({ free }) => free)
    await route.continue()
  }
  await page.route(`${service.url}/`, cut, { times: 1 })
  await Promise.all([other.goto(service.url), page.reload()])
  await conversation(page).getByText('"regras.md" entrou na base desta thread: 2 conceitos').waitFor()
  await file.filter({ hasText: 'regras.md' }).getByTitle('Analisado').waitFor()

  await page.context().setOffline(true)
  await upload('avisos.md')
  await conversation(page).getByText('esperando a conexão voltar').waitFor()
  await page.context().setOffline(false)
  await conversation(page).getByText('"avisos.md" entrou na base desta thread: 2 conceitos').waitFor()

  // A proxy cuts off long responses. Retries start anew, so the page gives up when one gets no further than the last.
  const restore = await page.evaluateHandle(() => {
    const { fetch } = window
    const line = new TextEncoder().encode('{"fase":"conceitos","feito":1,"total":9}\n')
    const start = (answer: ReadableStreamDefaultController) => answer.enqueue(line)
    const pull = () => Promise.reject(new TypeError('network error'))
    const headers = { 'Content-Type': 'application/x-ndjson' }
    window.fetch = async (...asked) =>
      `${asked[0]}`.endsWith('/knowledge/upload')
        ? new Response(new ReadableStream({ start, pull }, { highWaterMark: 1 }), { headers })
        : fetch(...asked)
    return () => {
      window.fetch = fetch
    }
  })
  await upload('fotos.md')
  await conversation(page).getByText('esperando a conexão voltar').waitFor()
  await page.evaluate(() => dispatchEvent(new Event('online')))
  await conversation(page).getByText('fotos.md — Erro: Falha de conexão.').waitFor()
  await restore.evaluate(again => again())
  await conversation(page).getByRole('button', { name: 'Tentar novamente' }).click()
  await conversation(page).getByText('"fotos.md" entrou na base desta thread: 2 conceitos').waitFor()

  api.answer = asked => asked.refuse(401, { error: 'Bad key' })
  await upload('atas.md')
  const failure = conversation(page).getByRole('alert').filter({ hasText: 'atas.md' })
  await failure.waitFor()
  // A failed analysis isn't repeated unless the person asks for it.
  const count = api.requests.length
  await page.reload()
  await failure.waitFor()
  expect(api.requests).toHaveLength(count)
  api.answer = asked => says(JSON.stringify(analysis))(asked)
  const restoreQueue = await rememberQueue(page)
  await failure.getByRole('button', { name: 'Tentar novamente' }).click()
  await conversation(page).getByText('"atas.md" entrou na base desta thread: 2 conceitos').waitFor()
  await expect.poll(() => isStored(page, /"analysis":{[^}]*"name":"atas.md"/)).toBe(true)
  // As if the page had closed after the result was stored, but before the queue was cleared.
  await restoreQueue()
  const isWaiting = () => isStored(page, '"source":{"name":"atas.md"')
  expect(await isWaiting()).toBe(true)
  await page.reload()
  await conversation(page).getByText('"atas.md" entrou na base desta thread: 2 conceitos').waitFor()
  await expect.poll(isWaiting).toBe(false)
  await file.filter({ hasText: 'atas.md' }).getByTitle('Analisado').waitFor()
  await expect.poll(() => conversation(page).getByText('entrou na base desta thread').count()).toBe(4)
})

test('a Vault thread analyses documents on the person’s own server, and sends out only web addresses that were confirmed', async () => {
  const [cloud, own] = await Promise.all([startScriptedApi(), startScriptedApi(['llama-casa'])])
  const service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_NUVEM: JSON.stringify({ baseUrl: `${cloud.url}/v1`, models: cloud.models }),
  })
  const page = await (await newDevice()).newPage()
  const sent: string[] = []
  page.on('request', request => {
    if (request.url().startsWith(service.url)) sent.push(`${request.url()} ${request.postData() ?? ''}`)
  })
  page.on('websocket', socket => socket.on('framesent', ({ payload }) => sent.push(String(payload))))
  await signInNewAccount(page, service.url, ana, service.invite)
  await page.getByRole('button', { name: 'Configurações' }).click()
  await page.getByRole('tab', { name: 'Servidor local' }).click()
  await page.getByLabel('Endereço do servidor local').fill(own.url)
  await page.getByRole('button', { name: 'Testar conexão' }).last().click()
  await page.getByText('Conectado! Modelos: llama-casa').waitFor()
  await page.getByRole('button', { name: 'Fechar' }).click()

  own.answer = asked =>
    says(isAnalysis(asked) ? `\`\`\`json\n${JSON.stringify(analysis)}\n\`\`\`` : 'Respondido.')(asked)
  await newThread(page, 'Condomínio', 'Modo Cofre')
  await openKnowledge(page)
  await drop(page, rules)
  await dialog(page).getByText('Pronto! 2 conceitos, 1 relações.').waitFor()
  await dialog(page).getByText('regras.md').waitFor()
  await close(page)
  const ask = async (question: string) => {
    await send(page, question)
    await expect.poll(() => own.requests.some(asked => asked.question === question)).toBe(true)
    await waitForReply(page)
    return promptOf(own.requests.find(asked => asked.question === question)!)
  }
  expect(await ask('Quem cuida da piscina?')).toContain('Carlos Lima → \\"cuida da\\" → Piscina')

  await openKnowledge(page)
  await page.getByRole('button', { name: 'Limpar base' }).click()
  await page.getByRole('dialog').last().getByRole('button', { name: 'Limpar base', exact: true }).click()
  await dialog(page).getByText('Nenhum conhecimento nesta thread ainda.').waitFor()

  const address = 'https://exemplo.invalid/regras'
  const readPage = async (answer: string) => {
    await dialog(page).getByLabel('URL').fill(address)
    await dialog(page).getByRole('button', { name: 'Analisar URL' }).click()
    await page.getByRole('button', { name: answer }).last().click()
  }
  await readPage('Cancelar')
  expect(sent.filter(one => /piscina|regras|Carlos|\/knowledge/i.test(one))).toEqual([])
  await readPage('Ler a página')
  await dialog(page).getByRole('alert').getByText('exemplo.invalid-regras.url').waitFor()
  await close(page)
  expect(await ask('E a piscina, agora?')).not.toContain('Carlos Lima')
  const left = sent.filter(one => /piscina|regras|Carlos|\/knowledge/i.test(one))
  expect(left.map(one => JSON.parse(one.slice(one.indexOf('{'))))).toEqual([
    { scope: 'chat', filename: 'exemplo.invalid-regras.url', url: address, mimeType: expect.any(String), lang: 'pt' },
  ])
  expect(cloud.requests).toEqual([])

  // Deleting a thread also deletes its knowledge graph.
  await openKnowledge(page)
  await drop(page, rules)
  await dialog(page).getByText('Pronto! 2 conceitos, 1 relações.').waitFor()
  await close(page)
  expect(await countGraphs(page)).toBe(1)
  await newThread(page, 'Outra')
  await page.getByRole('button', { name: 'Voltar', exact: true }).click()
  const card = page.getByLabel('Condomínio', { exact: true })
  await card.hover()
  await card.getByTitle('Arquivar ou excluir').click()
  await card.getByRole('button', { name: /Excluir/ }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Excluir' }).click()
  await expect.poll(() => countGraphs(page)).toBe(0)
})

test('a thread with sixty documents answers follow-up questions, also with a small model', async () => {
  const { api, page } = await begin()
  const resumo = 'Um contrato de fornecimento, com o que ele custa, quando vence e quem responde por ele. '.repeat(30)
  api.answer = asked => {
    if (isAnalysis(asked)) return says(JSON.stringify({ ...analysis, resumo }))(asked)
    // The model has a context of 32,000 tokens.
    if (promptOf(asked).length > 100_000) return asked.refuse(400, { error: 'The prompt is too long' })
    // Longer questions are requests to sum up the conversation.
    says(asked.question.length < 100 ? `Sobre "${asked.question}": ${'está no contrato. '.repeat(20)}` : 'Contratos.')(
      asked,
    )
  }
  await newThread(page, 'Contratos')
  const clauses = 'As partes tratam com sigilo o que souberem uma da outra e elegem o foro da sede. '.repeat(30)
  const files = Array.from({ length: 60 }, (_, at) => ({
    name: `contrato ${at + 1}.md`,
    bytes: Buffer.from(`Valor mensal: R$ ${(at + 1) * 111},00. Vigência: até ${(at % 28) + 1} de maio.\n\n${clauses}`),
  }))
  await dropFiles(page.locator('#filesContent'), files)
  await page.getByRole('button', { name: 'Analisar e enviar para base de conhecimento' }).click()
  await page.getByRole('button', { name: 'Continuar' }).click()
  const analysed = (count: number) =>
    expect
      .poll(() => page.locator('.files-panel').getByTitle('Analisado').count(), { timeout: 90_000 })
      .toBeGreaterThanOrEqual(count)
  await analysed(10)
  await page.reload()
  await analysed(60)
  const cards = (await cardsOn(page)).sort()
  expect(cards).toEqual(files.map(({ name }) => name).sort())

  let previous = 'Quanto custa por mês o contrato 44?'
  for (const question of [
    ...[previous, 'E quando vence?', 'Quem responde por ele?', 'E o contrato 17?', 'Quando ele vence?'],
    ...['E o 23?', 'Qual dos dois custa mais?', 'Posso sair antes?', 'Há multa?', 'Resuma o que vimos até aqui.'],
  ]) {
    // From this question on, the switch for tools is on, but none are connected.
    if (question === 'Há multa?') await page.getByRole('button', { name: 'Auto MCP' }).click()
    await send(page, question)
    await conversation(page).getByText(`Sobre "${question}"`).waitFor()
    await waitForReply(page)
    const asked = api.requests.find(asked => asked.question === question)!
    expect(promptOf(asked)).toContain(previous)
    expect(asked.body.messages.reduce((sum, { content }) => sum + content.length, 0)).toBeLessThan(20_000)
    previous = question
  }
  expect(promptOf(api.requests.find(({ question }) => question === 'E quando vence?')!)).toContain('R$ 4884,00')

  api.answer = () => {}
  await dropFiles(
    page.locator('#filesContent'),
    files.slice(0, 8).map(({ name, bytes }) => ({ name: `minuta do ${name}`, bytes })),
  )
  await page.getByRole('button', { name: 'Analisar e enviar para base de conhecimento' }).click()
  await page.getByRole('button', { name: 'Continuar' }).click()
  await conversation(page).getByText('Faltam 8 documentos').waitFor()
  // Without this note, the model would take an earlier document for the new one.
  await send(page, 'O que diz o texto que mandei agora?')
  const latest = () => api.requests.find(({ question }) => question === 'O que diz o texto que mandei agora?')
  await expect.poll(() => latest() && promptOf(latest()!)).toMatch(/Ainda em análise.*minuta do contrato 8\.md/)
  await page.getByRole('button', { name: 'Parar todos' }).click()
  await expect.poll(() => page.locator('.files-panel').getByTitle('Guardado (não analisado)').count()).toBe(8)
  expect(await conversation(page).getByText('minuta do').count()).toBe(0)
})

test('newer versions of documents replace the old ones after a single question', async () => {
  const { api, page } = await begin()
  api.answer = asked => says(isAnalysis(asked) ? JSON.stringify(analysis) : 'Respondido.')(asked)
  await newThread(page, 'Preços')
  const upload = async (price: string, form = 'NFC') => {
    const names = ['tabela de preços.md', 'frete.md']
    const files = names.map(name => ({
      name: name.normalize(form),
      bytes: Buffer.from(`O frete da ${name} custa ${price}.`),
    }))
    await dropFiles(page.locator('#filesContent'), files)
    await page.getByRole('button', { name: 'Analisar e enviar para base de conhecimento' }).click()
    await page.getByRole('button', { name: 'Continuar' }).click()
  }
  const cards = conversation(page).getByText('entrou na base desta thread')
  // Names from a Mac may have their accents as characters of their own.
  await upload('dez reais', 'NFD')
  await expect.poll(() => cards.count()).toBe(2)
  await upload('doze reais')
  await page.getByRole('dialog').getByText('2 documentos com estes nomes já estão na base').waitFor()
  await page.keyboard.press('Enter')
  await expect.poll(() => cards.count()).toBe(4)
  await expect.poll(() => conversation(page).getByText('Removido da base').count()).toBe(2)
  expect(await page.locator('.kb-panel .kb-doc').count()).toBe(2)
  const question = 'Quanto custa o frete na tabela de preços?'
  await send(page, question)
  await waitForReply(page)
  const sent = promptOf(api.requests.find(asked => asked.question === question)!)
  expect(sent).toContain('doze reais')
  expect(sent).not.toContain('dez reais')

  // A base doesn't accept every kind of file. Others are analysed in the chat, and the person learns why.
  await dropFiles(page.locator('#filesContent'), [{ name: 'glossário.csv', bytes: Buffer.from('frete;freight') }])
  await page.getByRole('button', { name: 'Analisar e enviar para base de conhecimento' }).click()
  await page.getByText('glossário.csv não entrou na base de conhecimento. Formato não suportado.').waitFor()
  await conversation(page).getByText('Análise: glossário.csv').waitFor()
})

test('a newer version that is shared with a project replaces the old one there', async () => {
  const { api, page } = await begin()
  api.answer = asked => says(isAnalysis(asked) ? JSON.stringify(analysis) : 'Respondido.')(asked)
  await newThread(page, 'Preços')
  await linkNewBase(page, 'Vendas')
  await openKnowledge(page)
  const press = (name: string) => page.getByRole('button', { name, exact: true }).last().click()
  const upload = async (price: string, place: string, ...answers: string[]) => {
    const done = dialog(page).getByText('Pronto!')
    await done.waitFor({ state: 'hidden' })
    await drop(page, { ...rules, name: 'preços.md', buffer: Buffer.from(`O frete para Santos custa ${price}.`) })
    await page.getByRole('radio', { name: place }).check()
    for (const answer of ['Continuar', ...answers]) await press(answer)
    await done.waitFor()
  }
  const share = async (...answers: string[]) => {
    for (const answer of ['Promover para o projeto', 'Compartilhar', ...answers, 'OK']) await press(answer)
  }
  // Bases also have names as Macs write them, with accents as characters of their own.
  await page.route('**/knowledge/upload', route =>
    route.continue({ postData: route.request().postData()!.normalize('NFD') }),
  )
  await upload('dez reais', 'Base desta thread')
  await page.unrouteAll()
  await share()
  await upload('doze reais', 'Base desta thread', 'Substituir')
  await share('Substituir')
  // An older version never takes the place of a newer one.
  await upload('quinze reais', 'Base desta thread', 'Substituir')
  await upload('vinte reais', 'Base do projeto', 'Substituir')
  await share()
  await close(page)
  await newThread(page, 'Pedido')
  await page.getByRole('combobox', { name: 'Base de Conhecimento' }).selectOption('Vendas')
  await send(page, 'Quanto custa o frete para Santos?')
  await waitForReply(page)
  const sent = promptOf(api.requests.find(({ question }) => question === 'Quanto custa o frete para Santos?')!)
  expect(sent).toContain('vinte reais')
  expect(sent).not.toMatch(/dez reais|doze reais/)
})

test('among documents with the same name, the person chooses which one is replaced', async () => {
  const { api, page } = await begin()
  api.answer = asked =>
    says(isAnalysis(asked) ? JSON.stringify({ ...analysis, resumo: asked.question }) : 'Respondido.')(asked)
  await newThread(page, 'Clientes')
  const upload = async (...texts: string[]) => {
    const files = texts.map(text => ({ name: 'contrato.md', bytes: Buffer.from(text) }))
    await dropFiles(page.locator('#filesContent'), files)
    await page.getByRole('button', { name: 'Analisar e enviar para base de conhecimento' }).click()
    await page.getByRole('button', { name: 'Continuar' }).click()
  }
  const clients = ['A Padaria Sol paga dez reais.', 'A Gráfica Lua paga vinte reais.']
  await upload(...clients)
  await expect.poll(() => page.locator('.kb-panel .kb-doc').count()).toBe(2)
  await upload(...clients)
  await page.getByText('Documentos que já estavam na base, sem mudanças: 2').waitFor()

  await upload('A Gráfica Lua paga trinta reais.')
  const replace = page.getByRole('dialog').getByRole('button', { name: 'Substituir' })
  expect(await replace.isDisabled()).toBe(true)
  await page.getByRole('checkbox', { name: /Gráfica Lua/ }).check()
  await replace.click()
  await conversation(page).getByText('Removido da base').waitFor()
  const question = 'Quanto pagam a padaria e a gráfica?'
  await send(page, question)
  await waitForReply(page)
  const sent = promptOf(api.requests.find(asked => asked.question === question)!)
  for (const price of ['dez reais', 'trinta reais']) expect(sent).toContain(price)
  expect(sent).not.toContain('vinte reais')

  // An unchanged document can be analysed again, for example by another model. The status of a large base leaves out its texts.
  await page.route('**/knowledge/status', async route => {
    const response = await route.fetch()
    const status: KnowledgeStatus = await response.json()
    for (const doc of status.meta!.docs) doc.md = doc.resumo = undefined
    await route.fulfill({ response, json: status })
  })
  const count = api.requests.filter(isAnalysis).length
  await upload('A Gráfica Lua paga trinta reais.')
  await page.getByText('Documentos que já estavam na base, sem mudanças: 1').click()
  await page.unrouteAll({ behavior: 'wait' })
  await expect.poll(() => api.requests.filter(isAnalysis).length).toBeGreaterThan(count)

  // Without a word, the person would believe that the base has it.
  await dropFiles(page.locator('#filesContent'), [{ name: 'acervo.md', bytes: Buffer.alloc(6 * 2 ** 20, 'a ') }])
  await page.getByRole('button', { name: 'Analisar e enviar para base de conhecimento' }).click()
  await page.getByText('acervo.md não entrou na base de conhecimento. Arquivo muito grande').waitFor()
})
