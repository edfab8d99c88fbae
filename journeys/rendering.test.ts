import { readFileSync } from 'node:fs'
import type { Locator, Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { conversation, goToGrid, newThread, openThread, promptBox, rate, send, waitForReply } from './conversation'
import {
  ana,
  newDevice,
  newGate,
  newTestSequence,
  nextFrame,
  signIn,
  signInNewAccount,
  startVelmora,
  temporaryFolder,
} from './kit'
import { type ScriptedApi, type ScriptedRequest, says, startScriptedApi } from './scripted-api'

const test = newTestSequence()

let api: ScriptedApi
let page: Page

beforeAll(async () => {
  api = await startScriptedApi(['modelo-a'])
  const service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_UMA: JSON.stringify({ baseUrl: `${api.url}/v1`, models: ['modelo-a'] }),
  })
  const device = await newDevice({ permissions: ['clipboard-read', 'clipboard-write'] })
  page = await device.newPage()
  await signInNewAccount(page, service.url, ana, service.invite)
})

const F = '```'
const CODE = Array.from({ length: 100 }, (_, at) => (at % 7 ? `const linha${at} = "<${at}>" /* nota` : ''))
  .join('\n')
  .trim()
const REPLY = `# Plano

Um **começo** com \`código\` e [um endereço](https://exemplo.com).
Segunda linha

- um
- dois
  - parte
- [x] feito
- [ ] escrever
- [ ] publicar
  - até sexta

| a | b |
|:-|-:|
| 1 | 2 |
| 3 | 4 |

${F}js
${CODE}
${F}

> citação

${F}markdown
# Guia
texto
${F}

<b>isto é texto</b>

[[OPCOES]]
- Primeira
- Segunda
[[/OPCOES]]
[[RESUMO]]Um plano inteiro.[[/RESUMO]]`

/** Answers in small pieces, slowly enough for each to be drawn. */
const slowly =
  (text: string, pause = 8) =>
  async (asked: ScriptedRequest) => {
    // A request without `stream` is for the summary of the previous answer.
    if (!asked.body.stream) return says('Resumo.')(asked)
    for (let at = 0; at < text.length; at += 23) {
      asked.say(text.slice(at, at + 23))
      await new Promise(done => setTimeout(done, pause))
    }
    asked.end()
  }

const reply = () => conversation(page).locator('.bubble-content').last()

test('a streamed reply looks the same after a reload', async () => {
  await newThread(page, 'Aos pedaços')
  api.answer = slowly(REPLY)
  await send(page, 'Faça um plano')
  const title = reply().locator('.md-h1')
  await title.waitFor()
  await reply().locator('.md-p').first().waitFor()
  // Complete parts are never drawn again, so a mark on one stays.
  await title.evaluate(element => element.setAttribute('data-mine', ''))
  await waitForReply(page)
  expect(await title.evaluate(element => element.hasAttribute('data-mine'))).toBe(true)
  await title.evaluate(element => element.removeAttribute('data-mine'))
  const arrived = await reply().innerHTML()
  await page.reload()
  await reply().locator('.resumo-block').waitFor()
  expect(arrived).toBe(await reply().innerHTML())
})

test('in a long table, larger values further down stay readable, and below the names of their columns', async () => {
  await newThread(page, 'Tabela')
  const row = (at: number) =>
    at < 50 ? `| ${at} | 1,00 | 2 |` : `| Loja ${at} | R$ 12.345.678.901.234.567,89 | 1.234.567,${at} |`
  const table = Array.from({ length: 90 }, (_, at) => row(at)).join('\n')
  api.answer = slowly(`| Loja | Valor | Meta |\n|-|-:|-:|\n${table}\n| fim |`)
  await send(page, 'Liste tudo')
  /** Where the text in the second column of a row ends, and where the column does. */
  const ends = (text: string) =>
    reply()
      .getByRole('row', { name: text })
      .getByRole('cell')
      .nth(1)
      .evaluate(cell => {
        const range = document.createRange()
        range.selectNodeContents(cell)
        return [range.getBoundingClientRect().right, cell.getBoundingClientRect().right].map(Math.round)
      })
  await reply().getByText('Loja 70').waitFor()
  const [textEnd, cellEnd] = await ends('Loja 60')
  expect(textEnd).toBeLessThan(cellEnd)
  await waitForReply(page)
  const column = reply().getByRole('columnheader', { name: 'Valor' })
  const headEnd = await column.evaluate(cell => Math.round(cell.getBoundingClientRect().right))
  await expect.poll(async () => (await ends('Loja 60'))[1]).toBe(headEnd)
})

test('a reply with hundreds of parts is complete, although only visible parts are laid out', async () => {
  await newThread(page, 'Centenas')
  const part = (at: number) => `Parte ${at}\n\n- um\n  - dois\n\n${F}js\n${CODE}\n${F}`
  api.answer = slowly(Array.from({ length: 60 }, (_, at) => part(at)).join('\n\n'), 0)
  await send(page, 'Escreva muito')
  await waitForReply(page)
  const arrived = await reply().innerHTML()
  await page.reload()
  const last = reply().getByText('Parte 59', { exact: true })
  await last.waitFor()
  expect(arrived).toBe(await reply().innerHTML())
  const words = await reply().evaluate(element => {
    getSelection()!.selectAllChildren(element)
    return getSelection()!.toString()
  })
  expect(words.match(/^Parte \d+$/gm)).toEqual(Array.from({ length: 60 }, (_, at) => `Parte ${at}`))
  expect(words.split('const linha99').length).toBe(61)
  await openThread(page, 'Aos pedaços')
})

test('the buttons of a reply copy and download its content, and put chosen options into the prompt box', async () => {
  const clipboard = () => page.evaluate(() => navigator.clipboard.readText())
  const code = reply().locator('.code-block-wrapper').first()
  await code.getByRole('button', { name: 'Copy' }).click()
  await code.getByText('Copiado!').waitFor()
  await expect.poll(clipboard).toBe(CODE)

  const [file] = await Promise.all([page.waitForEvent('download'), reply().getByText('guia.md').click()])
  expect(file.suggestedFilename()).toBe('guia.md')

  await conversation(page).getByRole('button', { name: 'Copiar' }).last().click()
  await page.getByText('Resposta copiada!').waitFor()
  await expect.poll(clipboard).toMatch(/^# Plano[\s\S]*- Segunda\n\nUm plano inteiro\.$/)

  // Without HTTPS, for example on a phone in the home network, browsers offer no clipboard.
  await page.evaluate(() => Object.defineProperty(navigator, 'clipboard', { value: undefined, configurable: true }))
  await code.getByRole('button', { name: 'Copy' }).click()
  await promptBox(page).press('Control+V')
  await expect.poll(() => promptBox(page).inputValue()).toBe(CODE)
  await page.evaluate(() => Reflect.deleteProperty(navigator, 'clipboard'))

  const options = reply().locator('.sel-list')
  const steps = reply().locator('.md-next-panel')
  await promptBox(page).fill('Antes')
  await options.getByRole('button').click()
  await page.getByText('Selecione ao menos uma opção.').waitFor()
  await options.getByLabel('Segunda').check()
  await options.getByRole('button').click()
  await expect.poll(() => promptBox(page).inputValue()).toBe('Antes\n\n- Segunda')
  await steps.getByLabel('publicar').check()
  await steps.getByRole('button').click()
  await expect.poll(() => promptBox(page).inputValue()).toBe('Antes\n\n- Segunda\n\npublicar: até sexta')
  expect([await steps.getByRole('button').isDisabled(), await options.getByRole('button').isDisabled()]).toEqual([
    true,
    false,
  ])
  await promptBox(page).fill('')
})

test('spreadsheet cells are pasted as text, although the clipboard also has a picture of them', async () => {
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(9, 9)
    canvas.getContext('2d')
    const text = new Blob(['Jan\t12'], { type: 'text/plain' })
    await navigator.clipboard.write([new ClipboardItem({ 'text/plain': text, 'image/png': canvas.convertToBlob() })])
  })
  await promptBox(page).press('Control+V')
  await expect.poll(() => promptBox(page).inputValue()).toBe('Jan\t12')
  expect(await page.locator('.prompt-file').count()).toBe(0)
  await promptBox(page).fill('')
})

test('a preview runs the model’s page, which can’t reach the program', async () => {
  let alerts = 0
  page.on('dialog', dialog => {
    alerts++
    void dialog.dismiss()
  })
  api.answer = says(
    `${F}html\n<p id="o"></p><script>let s; try { s = parent.document.title } catch { s = 'fechado' }; o.textContent = origin + ' ' + s; alert(s)</script>\n${F}`,
  )
  await send(page, 'Uma página')
  await waitForReply(page)
  await reply().getByRole('button', { name: 'Preview' }).click()
  await page.frameLocator('.preview iframe').getByText('null fechado').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Reabrir' }).click()
  await page.frameLocator('.preview iframe').getByText('null fechado').waitFor()
  await expect.poll(() => alerts).toBe(2)
  await page.getByRole('button', { name: 'Salvar em Arquivos da Thread' }).click()
  await page.getByRole('button', { name: 'Salvar', exact: true }).click()
  await page.getByRole('button', { name: 'Fechar' }).click()
  // Hovering over the saved file shows its preview, but no dialog of its script.
  await page.locator('.file-thumb').hover()
  await page.frameLocator('.file-preview iframe').getByText('null fechado').waitFor()
  await page.mouse.move(0, 0)
  expect(alerts).toBe(2)
})

test('previewed rows are saved as they are under the name of a table, and not as a page', async () => {
  const rows = 'Loja;Valor\n"Sul & <Norte>";1.234,50'
  api.answer = says(`${F}csv\n${rows}\n${F}`)
  await send(page, 'Em CSV')
  await waitForReply(page)
  await reply().getByRole('button', { name: 'Preview' }).click()
  await page.getByRole('button', { name: 'Salvar em Arquivos da Thread' }).click()
  await page.getByLabel('Nome do arquivo:').last().fill('lojas.csv')
  await page.getByRole('button', { name: 'Salvar', exact: true }).click()
  await page.getByRole('button', { name: 'Fechar' }).click()
  const file = page.locator('.files-panel').getByRole('listitem').filter({ hasText: 'lojas.csv' })
  const downloading = page.waitForEvent('download')
  await file.getByRole('button', { name: 'Baixar arquivo original' }).click()
  expect(readFileSync(await (await downloading).path(), 'utf8')).toBe(rows)
  await file.getByRole('button', { name: 'Adicionar arquivo ao prompt' }).click()
  await send(page, 'Some')
  await waitForReply(page)
  expect(api.requests.findLast(({ body }) => body.stream)!.question).toContain(rows)
})

test('stars, favourites and a rewind stay with the thread', async () => {
  await newThread(page, 'Marcas')
  for (const question of ['um', 'dois', 'três']) {
    api.answer = says(`Resposta ${question}`)
    await send(page, question)
    await waitForReply(page)
  }
  const list = conversation(page)
  const second = list.locator('.line', { hasText: 'Resposta dois' })
  await rate(second.locator('.bubble-rating'), 4)
  await second.getByRole('button', { name: 'Favoritar esta resposta' }).click()
  await page.getByRole('button', { name: 'Voltar: um' }).click()
  await list.getByText('5 mensagem(ns) ocultada(s)').waitFor()

  await page.reload()
  await list.getByText('5 mensagem(ns) ocultada(s)').waitFor()
  api.answer = says('Resposta nova')
  await send(page, 'de novo')
  await list.getByText('Resposta nova').waitFor()
  const { messages } = api.requests.findLast(({ body }) => body.stream)!.body
  expect(messages.map(({ content }) => content).join()).not.toContain('Resposta dois')
  await list.getByRole('button', { name: /Resposta dois/ }).click()
  await second.getByRole('button', { name: 'Copiar' }).waitFor()
  await expect.poll(() => second.locator('.bubble-rating .active').count()).toBe(4)
  await expect.poll(() => second.locator('.fav-btn.favorited').count()).toBe(1)
  await list.getByText('4 mensagem(ns) ocultada(s)').click()
  await expect.poll(() => list.getByText(/^Resposta/).count()).toBe(4)
})

test('a thread that ends with long code also shows the message before at once', async () => {
  await openThread(page, 'Marcas')
  api.answer = says(`${F}js\n${CODE.repeat(3)}\n${F}`)
  await send(page, 'em código')
  await waitForReply(page)
  await goToGrid(page)
  /** The text in the first frame. The rest is drawn soon after. */
  const first = page.evaluate(
    () =>
      new Promise<string>(done => {
        const watcher = new MutationObserver(() => {
          const list = document.querySelector('.main .messages')
          if (!list) return
          watcher.disconnect()
          done(list.textContent)
        })
        watcher.observe(document.body, { childList: true, subtree: true })
      }),
  )
  await openThread(page, 'Marcas')
  expect(await first).toContain('Resposta três')
})

test('the first touch only shows the buttons of an earlier answer, and then all stars', async () => {
  const phone = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true }
  const laptop = {}
  for (const [device, text, next] of [
    [phone, 'Resposta três', 'Resposta quatro'],
    [laptop, 'Resposta um', 'Resposta cinco'],
  ] as const) {
    const touched = await (await newDevice(device)).newPage()
    await signIn(touched, page.url(), ana)
    await openThread(touched, 'Marcas')
    // The clicks so far have left a pointer in the page, which fingers don't do.
    await touched.reload()
    const answer = conversation(touched).locator('.line', { hasText: text })
    const repeat = answer.getByRole('button', { name: 'Nova resposta' })
    const stars = answer.locator('.bubble-rating button')
    const devtools = await touched.context().newCDPSession(touched)
    const touch = async (button: Locator) => {
      await button.scrollIntoViewIfNeeded()
      const { x, y } = (await button.boundingBox())!
      const touchPoints = [{ x: x + 16, y: y + 16 }]
      await devtools.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints })
      await devtools.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
      await touched.waitForTimeout(500)
    }
    const asked = api.requests.length
    await touch(repeat)
    expect(api.requests.length).toBe(asked)
    await touch(stars.first())
    await stars.nth(3).waitFor()
    expect(await answer.locator('.active').count()).toBe(0)
    await touch(stars.nth(3))
    await expect.poll(() => answer.locator('.active').count()).toBe(4)
    api.answer = says(next)
    await touch(repeat)
    await conversation(touched).getByText(next).waitFor()
  }
})

test('the list scrolls along with a reply only while its end is in view', async () => {
  await newThread(page, 'Longa')
  const list = conversation(page)
  const top = () => list.evaluate(element => element.scrollTop)
  const hiddenBelow = () => list.evaluate(element => element.scrollHeight - element.clientHeight - element.scrollTop)
  api.answer = slowly(Array.from({ length: 60 }, (_, at) => `Parágrafo ${at}`).join('\n\n'), 40)
  await send(page, 'muito')
  await waitForReply(page)
  await expect.poll(hiddenBelow).toBeGreaterThan(400)

  api.answer = slowly(Array.from({ length: 80 }, (_, at) => `Linha ${at}`).join('\n\n'), 40)
  await send(page, 'mais')
  // A new prompt scrolls to its answer, whatever was in view.
  const line = list.getByText('Linha 3', { exact: true })
  await expect.poll(async () => (await line.boundingBox())!.y).toBeLessThan(600)
  await list.hover()
  const followedTo = await top()
  await page.mouse.wheel(0, -600)
  await expect.poll(top).toBeLessThan(followedTo - 400)
  const position = await top()
  await waitForReply(page)
  expect(await top()).toBe(position)
  await page.getByRole('button', { name: 'Ir para o fim da conversa' }).click()
  await list.getByText('Linha 79').waitFor()
  await expect.poll(hiddenBelow).toBeLessThan(2)

  // A new answer to an earlier prompt scrolls to its beginning.
  api.answer = slowly(Array.from({ length: 60 }, (_, at) => `Trecho ${at}`).join('\n\n'), 40)
  await list.getByRole('button', { name: 'Nova resposta' }).first().click()
  const beginning = list.getByText('Trecho 0', { exact: true })
  await expect.poll(async () => Math.abs((await beginning.boundingBox())!.y - 400)).toBeLessThan(340)
  await waitForReply(page)

  // An answer that is requested again after an error is shown from its beginning, without scrolling along.
  api.answer = asked => asked.refuse(400, {})
  await send(page, 'ainda mais')
  const retry = list.getByRole('button', { name: 'Tentar novamente' })
  await retry.waitFor()
  api.answer = slowly(Array.from({ length: 80 }, (_, at) => `Parte ${at}`).join('\n\n'), 40)
  await retry.click()
  await list.getByText('Parte 79', { exact: true }).waitFor()
  await waitForReply(page)
  expect(await hiddenBelow()).toBeGreaterThan(400)
})

test('a click into a running answer stops the scrolling', async () => {
  await newThread(page, 'Clique')
  const list = conversation(page)
  api.answer = says(Array.from({ length: 60 }, (_, at) => `Parágrafo ${at}`).join('\n\n'))
  await send(page, 'muito')
  await waitForReply(page)
  api.answer = slowly(Array.from({ length: 40 }, (_, at) => `Linha ${at}`).join('\n\n'), 100)
  await send(page, 'mais')
  const line = list.getByText('Linha 2', { exact: true }).first()
  await line.click()
  const { y } = (await line.boundingBox())!
  await waitForReply(page)
  expect((await line.boundingBox())!.y).toBe(y)
})

test('a phone that is turned still shows the text that was being read', async () => {
  await newThread(page, 'Virada')
  const filling = 'de um texto longo '
  const paragraphs = Array.from({ length: 60 }, (_, at) => `Parágrafo ${at} ${filling.repeat(12)}`)
  paragraphs[20] = `${filling.repeat(150)} **metade** ${filling.repeat(150)}`
  api.answer = says(paragraphs.join('\n\n'))
  await send(page, 'muito')
  await waitForReply(page)
  const turnWhileReading = async (words: string) => {
    const text = conversation(page).getByText(words).last()
    const y = async () => (await text.boundingBox())!.y
    // The list notes now and then which text it shows.
    await page.waitForTimeout(500)
    const before = await y()
    await page.setViewportSize({ width: 844, height: 390 })
    await expect.poll(async () => Math.abs((await y()) - before)).toBeLessThan(60)
    await page.setViewportSize({ width: 390, height: 844 })
    await expect.poll(async () => Math.abs((await y()) - before)).toBeLessThan(60)
  }
  await page.setViewportSize({ width: 390, height: 844 })
  // In the first frame, the list returns to the text that was shown, and would take back a scroll before it.
  await nextFrame(page)
  await nextFrame(page)
  // One in the middle, one so far down that the list becomes shorter than where it stood, and one within a long paragraph.
  for (const words of ['Parágrafo 30 ', 'Parágrafo 52 ', 'metade']) {
    await conversation(page)
      .getByText(words)
      .evaluate(element => element.scrollIntoView())
    await turnWhileReading(words)
  }
  // The list scrolls along with a running answer.
  api.answer = slowly(paragraphs.slice(0, 19).join('\n\n').replaceAll('Parágrafo', 'Trecho'), 20)
  await send(page, 'mais')
  const beginning = conversation(page).getByText('Trecho 0 ')
  await expect.poll(async () => (await beginning.boundingBox())?.y).toBeLessThan(120)
  await turnWhileReading('Trecho 0 ')
  await page.setViewportSize({ width: 1440, height: 900 })
  await waitForReply(page)
})

test('the summary below an answer doesn’t push its buttons out of view', async () => {
  await newThread(page, 'Resumida')
  const summary = newGate()
  const paragraphs = Array.from({ length: 13 }, (_, at) => `Trecho ${at} com algumas palavras`).join('\n\n')
  api.answer = asked =>
    asked.body.stream
      ? says(paragraphs)(asked)
      : void summary.opened.then(() => says('Uma frase longa. '.repeat(14))(asked))
  await send(page, 'Conte')
  await waitForReply(page)
  // The summary waits while the pointer is over the buttons.
  await page.mouse.move(0, 0)
  const isInSight = () =>
    conversation(page).evaluate(list => {
      const buttons = [...list.querySelectorAll('.bubble-actions')].at(-1)!
      return buttons.getBoundingClientRect().bottom < list.getBoundingClientRect().bottom
    })
  await expect.poll(isInSight).toBe(true)
  summary.open()
  await conversation(page).locator('.resumo-block').waitFor()
  await expect.poll(isInSight).toBe(true)
})

test('a short answer is shown together with its question, and a key press stops the scrolling', async () => {
  await newThread(page, 'Curtas')
  const list = conversation(page)
  const paragraphs = Array.from({ length: 60 }, (_, at) => `Trecho ${at}`).join('\n\n')
  for (const [question, answer] of [
    ['muito', paragraphs],
    ['pouco', 'Só isto.'],
  ]) {
    api.answer = says(answer)
    await send(page, question)
    await waitForReply(page)
  }
  const placeOf = async (text: string) => (await list.getByText(text, { exact: true }).boundingBox())!.y
  await expect.poll(() => placeOf('Só isto.')).toBeLessThan(700)
  const answer = await placeOf('Só isto.')
  // Below the answer there is only space for its summary.
  expect(answer).toBeGreaterThan(500)
  expect(await placeOf('pouco')).toBeGreaterThan(answer - 150)

  api.answer = slowly(paragraphs, 40)
  await send(page, 'mais')
  await list.getByText('Trecho 20', { exact: true }).last().waitFor()
  await list.focus()
  await page.keyboard.press('PageUp')
  await expect.poll(() => placeOf('mais')).toBeGreaterThan(200)
  await waitForReply(page)
  const position = await placeOf('mais')
  await page.waitForTimeout(300)
  expect(await placeOf('mais')).toBe(position)
})

test('a stored card is shown without scripts and handlers', async () => {
  // The browser reports each inline handler that it parses, even if it can't run. `newDevice` would take that for an error.
  page.context().removeAllListeners('console')
  await newThread(page, 'Cartões')
  await page.evaluate(async () => {
    const database = await new Promise<IDBDatabase>(done => {
      const request = indexedDB.open('Pendrel')
      request.onsuccess = () => done(request.result)
    })
    const store = database.transaction('kv', 'readwrite').objectStore('kv')
    const all = await new Promise<{ key: string; value: string }[]>(done => {
      const request = store.getAll()
      request.onsuccess = () => done(request.result)
    })
    const record = all.find(({ key, value }) => key.startsWith('pendrel-threads') && value.includes('Cartões'))!
    const thread = JSON.parse(record.value)
    const content = `<img src="x:" onerror="window.hurt = 1"><script>window.hurt = 2</script><a href="javascript:hurt=3">ir</a>
      <button id="sendBtn" data-act="send-list">bom</button><button data-act="constructor">mau</button><p style="color: red">cartão</p>
      <i class="fas fa-spinner fa-spin grande"></i><i data-lucide="send"></i><i class="fas"></i>`
    thread.messages.push({ mid: 'c', role: 'ai', isHtml: true, content })
    // An unknown version, as if another window had written the record, so that the page doesn't overwrite it.
    thread.copy = 'other'
    store.put({ key: record.key, value: JSON.stringify(thread) })
    await new Promise(done => {
      store.transaction.oncomplete = done
    })
    database.close()
  })
  await page.reload()
  const card = conversation(page).locator('.stored')
  await card.getByText('cartão').waitFor()
  await card.getByText('mau').click()
  await card.getByText('ir').click()
  expect(await page.evaluate(() => 'hurt' in window)).toBe(false)
  await expect.poll(() => card.locator('[data-act]').count()).toBe(1)
  await expect.poll(() => card.locator('[id], [onerror], script, a[href]').count()).toBe(0)
  // Earlier versions stored icons by their names.
  expect(await card.locator('svg.ic-spin.grande > path, svg:not(.ic-spin) > path').count()).toBeGreaterThan(1)
  expect(await card.locator('i').count()).toBe(1)
  await openThread(page, 'Marcas')
})
